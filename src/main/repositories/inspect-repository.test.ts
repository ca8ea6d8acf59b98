import { afterAll, expect, test } from "vitest";
import { TestHome } from "../cli/test-home.ts";
import { inspectRepositories } from "./inspect-repository.ts";

const home = new TestHome();
afterAll(() => home.remove());

test("picked folders become repositories, each one once", async () => {
  const harbor = home.repository("code/harbor", "https://github.com/sam/harbor.git");
  const tides = home.repository("tides");
  const notes = home.folder("notes");
  const folders = [
    home.folder("code/harbor/docs"),
    notes,
    harbor,
    `${tides}/.git`, // as folder pickers complete a typed path
  ];
  expect(await inspectRepositories(folders, home.env)).toEqual([
    { path: harbor, name: "harbor", remote: true, error: null },
    {
      path: notes,
      name: "notes",
      remote: false,
      error: "Not a git repository, so there is nothing to save sessions for.",
    },
    { path: tides, name: "tides", remote: false, error: null },
  ]);
});

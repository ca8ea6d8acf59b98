import { expect, onTestFinished, test } from "vitest";
import { MadeTeams } from "./test-teams.ts";

const [PLATFORM, SECOND] = ["org_platform", "org_second"];

function newTeams(): MadeTeams {
  const made = new MadeTeams();
  onTestFinished(() => made.remove());
  return made;
}

test("each team sees what its own workspace holds, wherever the repository saves to now", async () => {
  const made = newTeams();
  const [ana, ben, cleo] = ["Ana", "Ben", "Cleo"].map((name) => made.newPerson(name));
  if (!ana || !ben || !cleo) throw new Error("Nobody is there.");
  for (const person of [ana, ben]) person.join(PLATFORM);
  for (const person of [ana, cleo]) person.join(SECOND);
  ana.saveTo(PLATFORM);
  await ana.work("For Platform");
  await made.settle();
  expect([await ben.reads(), await cleo.reads()]).toEqual([["For Platform"], []]);

  ana.saveTo(SECOND);
  await ana.work("For Second");
  await made.settle();
  expect([await ben.reads(), await cleo.reads()]).toEqual([["For Platform"], ["For Second"]]);

  ana.saveTo(SECOND, PLATFORM);
  await ana.work("For both");
  await made.settle();
  expect(await ben.reads()).toEqual(["For Platform", "For both"]);
  expect(await cleo.reads()).toEqual(["For Second", "For both"]);
  expect(ana.computer.lines).toEqual([]);
});

// @vitest-environment jsdom
import { cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { localUnavailableOn } from "./inputs.ts";
import { Welcome } from "./welcome.tsx";

afterEach(cleanup);

const ignore = () => {};
const localUnavailable = "Local needs Windows 10 or newer.";
const LOCAL = ["Use this computer"];

test.each([
  { given: { hostedAvailable: true }, offers: [...LOCAL, "Sign in"], isAlone: false },
  { given: { hostedAvailable: false }, offers: LOCAL, isAlone: false },
  { given: { hostedAvailable: true, localUnavailable }, offers: ["Sign in"], isAlone: false },
  { given: { hostedAvailable: false, localUnavailable }, offers: [], isAlone: true },
])("with $given the welcome offers $offers", ({ given, offers, isAlone }) => {
  render(
    <Welcome
      {...given}
      platform="win32"
      onTelemetry={ignore}
      onOpenExternal={ignore}
      onLocal={async () => ({ ok: true })}
      onCloud={ignore}
    />,
  );
  expect(screen.queryAllByRole("button").map((button) => button.textContent)).toEqual(offers);
  const hasLocal = given.localUnavailable === undefined;
  const card = screen.getByRole("region", { name: /^On this computer/ }).textContent;
  expect(card === `On this computer ${localUnavailable}`).toBe(!hasLocal);
  expect(screen.queryByText("Recommended") !== null).toBe(hasLocal);
  const nowhere = "This build has no workspace to connect to.";
  expect(screen.queryByText(nowhere) !== null).toBe(isAlone);
});

test.each(["darwin", "win32", "linux"])("Local runs on %s", (platform) => {
  expect(localUnavailableOn(platform)).toBeUndefined();
});

/** How this launch runs. It is worked out once, before anything else happens. */
export interface LaunchMode {
  /** Windows come up without taking the focus. */
  background: boolean;
  /** Where a capture run writes its picture. */
  capturePath: string | null;
  /** A link that names the screen to capture. */
  captureRoute: string | null;
  smoke: boolean;
}

export type WindowPresentation = "hidden" | "inactive" | "show";

export function launchMode(
  env: Record<string, string | undefined>,
  argv: readonly string[],
  isPackaged: boolean,
): LaunchMode {
  const smoke = argv.includes("--smoke");
  const capturePath = env.QUILLMERE_DESKTOP_CAPTURE?.trim() || null;
  const asked = env.QUILLMERE_DESKTOP_BACKGROUND?.trim();
  return {
    smoke,
    capturePath,
    captureRoute: (capturePath && env.QUILLMERE_DESKTOP_CAPTURE_ROUTE?.trim()) || null,
    background: smoke || capturePath !== null || asked === "1" || (asked !== "0" && !isPackaged),
  };
}

export function windowPresentation(mode: LaunchMode): WindowPresentation {
  if (mode.smoke || mode.capturePath !== null) return "hidden";
  return mode.background ? "inactive" : "show";
}

/** The theme that a variable forces on a capture run. Any other value leaves the system's. */
export function forcedTheme(value: string | undefined): "light" | "dark" | null {
  return value === "light" || value === "dark" ? value : null;
}

/** A capture run gets a fresh profile of its own, so that it never touches the person's. */
export function isolateCaptureProfile(
  mode: LaunchMode,
  makeTemporaryFolder: () => string,
  setProfileFolder: (folder: string) => void,
): string | null {
  if (mode.capturePath === null) return null;
  const folder = makeTemporaryFolder();
  setProfileFolder(folder);
  return folder;
}

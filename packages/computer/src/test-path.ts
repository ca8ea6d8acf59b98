/** For tests: the folders of git and the system's own programs. */
export const TEST_PATH =
  process.platform === "win32"
    ? // biome-ignore lint/style/noProcessEnv: Windows has no fixed folder for git.
      (process.env.PATH ?? "")
    : "/usr/local/bin:/usr/bin:/bin:/opt/homebrew/bin";

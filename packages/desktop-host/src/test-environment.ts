// biome-ignore-start lint/style/noProcessEnv: what the tests themselves run with
/** For tests: what a program gets of our environment beside a home folder of its own. */
export function environmentFor(home: string): NodeJS.ProcessEnv {
  return { ...BROWSER_FOLDERS, PATH: process.env.PATH, HOME: home, TMPDIR: home };
}

/** Windows tells only here where browsers are installed. */
export const BROWSER_FOLDERS = {
  ProgramFiles: process.env.ProgramFiles,
  "ProgramFiles(x86)": process.env["ProgramFiles(x86)"],
  LOCALAPPDATA: process.env.LOCALAPPDATA,
};
// biome-ignore-end lint/style/noProcessEnv: see above

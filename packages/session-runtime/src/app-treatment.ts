import type { SlashMenuEntry } from "./slash-menu.ts";

/** What a command means in this app, and whether it runs here at all. */
export function appTreatment(entry: SlashMenuEntry): { runsHere: boolean; note: string } {
  const { summary } = entry;
  switch (entry.treatment) {
    case "quillmere":
    case "harness":
      return { runsHere: true, note: summary };
    case "panel":
      return { runsHere: false, note: `${summary}. Shown in the terminal running the session` };
    case "screen": {
      const note = `${summary}. Runs in the agent's own terminal: ${entry.how}`;
      return { runsHere: false, note };
    }
    case "elsewhere":
      return { runsHere: false, note: entry.how };
    case "leave":
    case "home":
      return { runsHere: false, note: summary };
  }
}

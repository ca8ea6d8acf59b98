import type { MenuItem } from "@quillmere/desktop-host/host.ts";
import type { RuntimeStatusRecord } from "@quillmere/schema/bridge/machine.ts";
import { plural } from "@quillmere/schema/words.ts";
import type { RuntimeView } from "./machine-status.ts";

type Harness = RuntimeStatusRecord["harnesses"][number];

export interface RuntimeMenuActions {
  setAccepting: (accepting: boolean) => void;
  /** Asks again about a run that waits for the person's yes. */
  promptAgain: () => void;
  copy: (text: string) => void;
}

/** The tray's items about the runs on this computer. */
export function runtimeMenuItems(view: RuntimeView, actions: RuntimeMenuActions): MenuItem[] {
  const line = { label: runtimeLine(view), enabled: false };
  const { record } = view;
  if (!record || view.child !== "running") return [line];
  const { accepting, awaiting, harnesses } = record;
  const items: MenuItem[] = [
    line,
    {
      label: accepting ? "Pause Runs on This Machine" : "Take Runs on This Machine",
      click: () => actions.setAccepting(!accepting),
    },
  ];
  if (awaiting.length > 0) {
    const label = `${plural(awaiting.length, "run")} waiting for your approval`;
    items.push({ label, click: actions.promptAgain });
  }
  if (harnesses.length > 0) {
    const agents = harnesses.map((harness) => harnessItem(harness, actions.copy));
    items.push({ label: "Agents on This Machine", items: agents });
  }
  return items;
}

function runtimeLine({ child, record, blockedBy }: RuntimeView): string {
  if (blockedBy) return "Runs on this machine: another Quillmere runtime has them";
  if (child === "failed") return "Runs on this machine: stopped. Sign in, then reopen Quillmere";
  if (!record || child !== "running") return "Runs on this machine: starting";
  const { name, accepting, lastError, started } = record;
  if (!accepting) return `${name}: paused`;
  if (lastError) return `${name}: cannot reach Quillmere`;
  return started.length === 0
    ? `${name}: ready for runs`
    : `${name}: ready for runs, ${started.length} started`;
}

/** What an agent needs before it can start runs here. A click copies the command that helps. */
function harnessItem(harness: Harness, copy: (text: string) => void): MenuItem {
  const { id, label, ready, installed, missing, saves, app, help } = harness;
  const tells = (state: string): MenuItem => ({ label: `${label}: ${state}`, enabled: false });
  const offers = (state: string, command: string): MenuItem => ({
    label: `${label}: ${state} ${command}`,
    click: () => copy(command),
  });
  if (ready) return tells("ready");
  if (id === "quillmere") {
    return tells("built in, runs once Claude Code is signed in or an Anthropic key is set");
  }
  if (saves && !installed && help) {
    const found = app ? `${app.name} app found, sessions saved` : "sessions found here, saved";
    return offers(`${found}. To start runs here, copy:`, help.install);
  }
  if (help && /^Not (?:installed|signed in)/.test(missing ?? "")) {
    return installed
      ? offers("sign in. Copy:", help.signIn)
      : offers("not installed. Copy:", help.install);
  }
  return tells(installed ? "installed, Quillmere does not start it yet" : "not installed");
}

import { KeyCap } from "../controls/key-cap.tsx";
import { KeyLegend } from "../controls/key-legend.tsx";
import { usePlatform } from "../keyboard/shortcut.tsx";
import { formatShortcut } from "../keyboard/shortcuts.ts";

const KEYS = [
  { keys: ["J", "K"], what: "move" },
  { keys: ["enter"], what: "open" },
  { keys: ["mod+enter"], what: "new tab" },
  { keys: ["X"], what: "select" },
  { keys: ["S"], what: "status" },
  { keys: ["A"], what: "assign" },
  { keys: ["D"], what: "start a session" },
];

/** The keys that a list of issues answers to. */
export function IssueKeysLegend() {
  const platform = usePlatform();
  const entries = KEYS.map(({ keys, what }) => ({
    keys: keys.map((combo) => formatShortcut(combo, platform)),
    what,
  }));
  return (
    <KeyLegend entries={entries}>
      <KeyCap combo="mod+/" /> all shortcuts
    </KeyLegend>
  );
}

import { focusAnswer } from "@quillmere/ui/keyboard/answer-keys.ts";
import { dispatchShellCommand } from "@quillmere/ui/keyboard/shell-command.ts";
import { platformOfBridge } from "@quillmere/ui/keyboard/shortcuts.ts";
import { holdLetters } from "@quillmere/ui/keyboard/type-ahead.ts";
import { escapeLeavesField, isComposing, writesCharacter } from "@quillmere/ui/keyboard/typing.ts";
import { copyText } from "@quillmere/ui/menus/copy-text.ts";
import { activeTab, neighbour } from "@quillmere/ui/tabs/tab-set.ts";
import { useTabs } from "@quillmere/ui/tabs/tabs-provider.tsx";
import { useEffect, useEffectEvent } from "react";
import type { MenuCommand } from "../../shared/channels.ts";
import { deepLinkFor } from "../../shared/deep-links.ts";
import { COMMAND_ACTION, meaningOf, type PressMeaning, type WindowAction } from "./key-press.ts";
import { useOverlays } from "./overlays.tsx";
import { useBridge, useNavigate, useRoute, useSidebar } from "./shell-context.ts";
import { useNewIssue } from "./use-new-issue.ts";

/** These open something with a field to write in. */
const TO_WRITE: ReadonlySet<WindowAction> = new Set([
  "palette",
  "newTab",
  "wendrel",
  "newSession",
  "newIssue",
]);

/** These open a layer over a dialog, or change nothing. */
const BESIDE_DIALOGS: ReadonlySet<WindowAction> = new Set([
  "palette",
  "newTab",
  "newSession",
  "shortcuts",
  "copyLink",
]);

/** Runs the window's shortcuts and the menu's commands. `system` is the bridge's word for it. */
export function useDesktopKeys(system: string): void {
  const bridge = useBridge();
  const tabs = useTabs();
  const actions = useWindowActions();
  const platform = platformOfBridge(system);

  const press = useEffectEvent((event: KeyboardEvent) => {
    if (event.key === "Escape") return void escapeLeavesField(event);
    if (event.defaultPrevented || isComposing(event) || writesCharacter(event, platform)) return;
    const meaning = meaningOf(event, platform, tabs?.state.tabs ?? []);
    if (!meaning) return focusAnswer(event);
    event.preventDefault();
    if (isCovered(meaning)) return;
    if ("tab" in meaning) return tabs?.activate(meaning.tab.id);
    if (TO_WRITE.has(meaning.action)) holdLetters();
    actions[meaning.action]();
  });
  useEffect(() => {
    // Above every element and screen, which all have their turn first.
    const listen = (event: KeyboardEvent) => press(event);
    window.addEventListener("keydown", listen);
    return () => window.removeEventListener("keydown", listen);
  }, []);

  const command = useEffectEvent((name: MenuCommand) => {
    const action = COMMAND_ACTION[name];
    if (!isCovered({ action })) actions[action]?.();
  });
  useEffect(() => bridge.navigation.onCommand((name) => command(name)), [bridge]);
}

/** Whether it would change what lies behind a dialog, perhaps the very thing that the dialog asks about. */
function isCovered(meaning: PressMeaning): boolean {
  const isBeside = "action" in meaning && BESIDE_DIALOGS.has(meaning.action);
  return !isBeside && document.querySelector("[aria-modal]") !== null;
}

function useWindowActions(): Record<WindowAction, () => void> {
  const tabs = useTabs();
  const navigate = useNavigate();
  const route = useRoute();
  const { toggle } = useSidebar();
  const { openPalette, setShortcuts } = useOverlays();
  const newIssue = useNewIssue();
  const step = (places: number) => () => {
    const next = tabs && neighbour(tabs.state, places);
    if (next) tabs.activate(next.id);
  };
  return {
    palette: () => openPalette("go"),
    newTab: () => openPalette("new-tab"),
    wendrel: () => navigate.open({ kind: "wendrel" }),
    newSession: () => navigate.open({ kind: "new" }),
    settings: () => navigate.open({ kind: "settings" }),
    closeTab: () => {
      const active = tabs && activeTab(tabs.state);
      if (active) tabs.close(active.id);
    },
    reopenTab: () => tabs?.reopen(),
    nextTab: step(1),
    prevTab: step(-1),
    back: navigate.back,
    forward: navigate.forward,
    toggleSidebar: toggle,
    shortcuts: () => setShortcuts(true),
    newIssue,
    nextNeedsYou: () => dispatchShellCommand("next-needs-you"),
    prevNeedsYou: () => dispatchShellCommand("prev-needs-you"),
    toggleChanges: () => dispatchShellCommand("toggle-changes"),
    find: () => dispatchShellCommand("find"),
    copyLink: () => void copyText(deepLinkFor(route)),
  };
}

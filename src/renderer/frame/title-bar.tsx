import { PrimaryButton } from "@quillmere/ui/controls/button.tsx";
import { IconButton } from "@quillmere/ui/controls/icon-button.tsx";
import { keyLabel, platformOfBridge } from "@quillmere/ui/keyboard/shortcuts.ts";
import { ChevronLeft, ChevronRight, PanelLeft, Plus } from "lucide-react";
import type { ReactNode } from "react";
import { useNavigate, useShell, useSidebar } from "../shell/shell-context.ts";
import styles from "./title-bar.module.css";

export interface TitleBarProps {
  /** The bridge's word for the system. */
  platform: string;
  actions: ReactNode;
}

export function TitleBar({ platform, actions }: TitleBarProps) {
  const navigate = useNavigate();
  const sidebar = useSidebar();
  const { ready } = useShell();
  const keys = (action: string) => keyLabel(action, "desktop", platformOfBridge(platform));
  return (
    <header className={styles.bar} data-mac={platform === "darwin" || undefined}>
      <div className={styles.controls}>
        <IconButton
          label={sidebar.open ? "Hide sidebar" : "Show sidebar"}
          shortcut={keys("toggleSidebar")}
          pressed={sidebar.open}
          onClick={sidebar.toggle}
        >
          <PanelLeft strokeWidth={1.75} aria-hidden />
        </IconButton>
        <IconButton
          label="Back"
          shortcut={keys("back")}
          disabled={!navigate.canGoBack}
          onClick={navigate.back}
        >
          <ChevronLeft strokeWidth={1.75} aria-hidden />
        </IconButton>
        <IconButton
          label="Forward"
          shortcut={keys("forward")}
          disabled={!navigate.canGoForward}
          onClick={navigate.forward}
        >
          <ChevronRight strokeWidth={1.75} aria-hidden />
        </IconButton>
      </div>
      <div className={styles.controls}>
        {actions}
        <PrimaryButton
          testId="new-session"
          title={`New session (${keys("newSession")})`}
          disabled={!ready}
          onClick={() => navigate({ kind: "new" })}
        >
          <Plus size={14} strokeWidth={1.75} aria-hidden />
          New session
        </PrimaryButton>
      </div>
    </header>
  );
}

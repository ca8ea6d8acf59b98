import { PrimaryButton } from "@quillmere/ui/controls/button.tsx";
import { IconButton } from "@quillmere/ui/controls/icon-button.tsx";
import { keyLabel, platformOfBridge } from "@quillmere/ui/keyboard/shortcuts.ts";
import { ChevronLeft, ChevronRight, PanelLeft, Plus } from "lucide-react";
import type { ReactNode } from "react";
import { useNavigate, useShell, useSidebar } from "../shell/shell-context.ts";
import { BackendIndicator } from "../workspace/backend-indicator.tsx";
import { WorkspaceSwitcher } from "../workspace/workspace-switcher.tsx";
import { SignInControl } from "./sign-in-control.tsx";
import styles from "./title-bar.module.css";
import { UpdateButton } from "./update-button.tsx";
import { useFullScreen } from "./use-full-screen.ts";

export interface TitleBarProps {
  /** The bridge's word for the system. */
  platform: string;
  actions: ReactNode;
}

/** The window is dragged by it. The system draws its own buttons over one end. */
export function TitleBar({ platform, actions }: TitleBarProps) {
  const navigate = useNavigate();
  const sidebar = useSidebar();
  const { ready } = useShell();
  const isFullScreen = useFullScreen();
  const keys = (action: string) => keyLabel(action, "desktop", platformOfBridge(platform));
  return (
    <header
      className={styles.bar}
      data-testid="title-bar"
      data-full-screen={isFullScreen || undefined}
      data-mac={platform === "darwin" || undefined}
    >
      <div className={styles.controls} data-testid="title-bar-controls">
        <IconButton
          label={sidebar.open ? "Hide sidebar" : "Show sidebar"}
          shortcut={keys("toggleSidebar")}
          open={sidebar.open}
          onClick={sidebar.toggle}
        >
          <PanelLeft />
        </IconButton>
        <IconButton
          label="Back"
          shortcut={keys("back")}
          disabled={!navigate.canGoBack}
          onClick={navigate.back}
        >
          <ChevronLeft />
        </IconButton>
        <IconButton
          label="Forward"
          shortcut={keys("forward")}
          disabled={!navigate.canGoForward}
          onClick={navigate.forward}
        >
          <ChevronRight />
        </IconButton>
      </div>
      {!sidebar.open && (
        <div className={styles.workspace} data-testid="title-bar-workspace">
          <WorkspaceSwitcher />
        </div>
      )}
      <div className={styles.end}>
        <UpdateButton />
        <SignInControl />
        <BackendIndicator />
        {actions}
        <PrimaryButton
          className={styles.new}
          testId="new-session"
          aria-description={keys("newSession")}
          title={`New session (${keys("newSession")})`}
          disabled={!ready}
          onClick={() => navigate({ kind: "new" })}
        >
          <Plus size={14} />
          New session
        </PrimaryButton>
      </div>
    </header>
  );
}

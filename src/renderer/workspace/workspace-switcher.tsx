import { PlainButton } from "@quillmere/ui/controls/plain-button.tsx";
import { Popover } from "@quillmere/ui/menus/popover.tsx";
import { WorkspaceMark } from "@quillmere/ui/workspace/workspace-mark.tsx";
import { ChevronDown } from "lucide-react";
import { useState } from "react";
import { flushSync } from "react-dom";
import { accountOf } from "../lib/account.ts";
import { quietly } from "../lib/quietly.ts";
import { useBridge, useShell } from "../shell/shell-context.ts";
import { useRenameTarget } from "./use-workspace-rename.ts";
import { WorkspaceMenu } from "./workspace-menu.tsx";
import { switcherTooltip, workspaceTitle } from "./workspace-menu-model.ts";
import styles from "./workspace-switcher.module.css";

/** Names the workspace that the window shows, and opens the menu of all of them. */
export function WorkspaceSwitcher({ inSidebar = false }: { inSidebar?: boolean }) {
  const state = useShell();
  const { shell } = useBridge();
  const [isOpen, setOpen] = useState(false);
  const renameTarget = useRenameTarget(isOpen);
  const title = workspaceTitle(state);
  const image = state.backend === "hosted" ? state.workspace.imageUrl : undefined;

  const openChange = (open: boolean) => {
    setOpen(open);
    // Lists a workspace that the person joined a moment ago.
    if (open && accountOf(state)) quietly(shell.refreshHostedWorkspaces());
  };
  const choose = (run: () => void) => {
    flushSync(() => setOpen(false));
    // The closed menu gives the focus back in the next turn. Only then may what runs take it.
    setTimeout(run);
  };
  return (
    <Popover
      label="Workspace"
      width={280}
      open={isOpen}
      onOpenChange={openChange}
      trigger={
        <PlainButton
          className={styles.switcher}
          data-place={inSidebar ? "sidebar" : "title-bar"}
          aria-haspopup="dialog"
          title={switcherTooltip(state)}
          testId="workspace-switcher"
        >
          <WorkspaceMark title={title} imageUrl={image} />
          <span className={styles.name}>{title}</span>
          <ChevronDown size={14} />
        </PlainButton>
      }
    >
      <WorkspaceMenu
        renameTarget={renameTarget}
        onChoose={choose}
        onRenamed={() => setOpen(false)}
      />
    </Popover>
  );
}

import { EARLY_ACCESS_URL, LOCAL_TEAMS_GUIDE_URL } from "@quillmere/schema/docs-site.ts";
import { RenameForm } from "@quillmere/ui/workspace/rename-form.tsx";
import {
  MenuItem,
  MenuItems,
  MenuSeparator,
  WorkspaceMenuSections,
} from "@quillmere/ui/workspace/workspace-sections.tsx";
import {
  BookOpen,
  Folder,
  LogIn,
  LogOut,
  type LucideIcon,
  Pencil,
  Plus,
  SquareArrowOutUpRight,
  UserPlus,
} from "lucide-react";
import { useSignIn } from "../frame/sign-in.tsx";
import { accountOf } from "../lib/account.ts";
import { quietly } from "../lib/quietly.ts";
import { useBridge, useNavigate, useShell } from "../shell/shell-context.ts";
import { type RenameTarget, useWorkspaceRename } from "./use-workspace-rename.ts";
import {
  menuNote,
  type WorkspaceAction,
  type WorkspacePick,
  workspaceActions,
  workspaceSections,
} from "./workspace-menu-model.ts";

export interface WorkspaceMenuProps {
  renameTarget: RenameTarget | undefined;
  /** Closes the menu, then runs what was chosen. */
  onChoose: (run: () => void) => void;
  onRenamed: () => void;
}

/** What the window can show, and what can be done with its workspaces. */
export function WorkspaceMenu({ renameTarget, onChoose, onRenamed }: WorkspaceMenuProps) {
  const state = useShell();
  const pick = useWorkspacePick();
  const act = useWorkspaceActions();
  const sections = workspaceSections(state).map(({ rows, ...section }) => ({
    ...section,
    rows: rows.map(({ pick: wanted, ...row }) => ({
      ...row,
      onSelect: () => onChoose(() => wanted && pick(wanted)),
    })),
  }));
  return (
    <MenuItems label="Workspace">
      <WorkspaceMenuSections sections={sections} note={menuNote(state)} />
      <MenuSeparator />
      {workspaceActions(state).map((action) => {
        if (action === "rename") {
          if (!renameTarget?.admin) return null;
          // A new generation may show another workspace, which the draft was not meant for.
          const key = `rename in ${state.generation}`;
          return <RenameItem key={key} name={renameTarget.name} onRenamed={onRenamed} />;
        }
        const { label, icon: Icon } = ACTIONS[action];
        const account = action === "sign-out" ? accountOf(state) : null;
        return (
          <MenuItem
            key={action}
            icon={<Icon size={14} />}
            label={label}
            detail={account?.email || account?.name || undefined}
            onSelect={() => onChoose(act[action])}
          />
        );
      })}
    </MenuItems>
  );
}

type MenuAction = Exclude<WorkspaceAction, "rename">;

const ACTIONS: Record<MenuAction, { label: string; icon: LucideIcon }> = {
  repositories: { label: "Repositories on this Mac", icon: Folder },
  "make-team": { label: "Make a team", icon: Plus },
  guide: { label: "Team setup guide", icon: BookOpen },
  "sign-in": { label: "Sign in", icon: LogIn },
  "sign-up": { label: "Sign up", icon: UserPlus },
  "open-in-browser": { label: "Open in browser", icon: SquareArrowOutUpRight },
  "sign-out": { label: "Sign out", icon: LogOut },
};

function useWorkspaceActions(): Record<MenuAction, () => void> {
  const { shell, openExternal } = useBridge();
  const signIn = useSignIn();
  const navigate = useNavigate();
  return {
    repositories: () => navigate({ kind: "local-repositories" }),
    "make-team": () => navigate({ kind: "make-team" }),
    guide: () => quietly(openExternal(LOCAL_TEAMS_GUIDE_URL)),
    "sign-in": signIn.start,
    "sign-up": () => quietly(openExternal(EARLY_ACCESS_URL)),
    "open-in-browser": () => quietly(shell.openInBrowser()),
    "sign-out": () => quietly(shell.signOut()),
  };
}

/** The background process checks every switch again, and publishes what shows then. */
function useWorkspacePick(): (pick: WorkspacePick) => void {
  const { shell } = useBridge();
  const navigate = useNavigate();
  return (pick) => {
    switch (pick.kind) {
      case "view":
        return quietly(shell.switchBackend(pick.side));
      case "local":
        return quietly(shell.switchLocalWorkspace(pick.orgId));
      case "hosted":
        return quietly(shell.switchHostedWorkspace(pick.orgId));
      case "add-repository":
        return navigate({ kind: "local-repositories", workspace: pick.orgId });
    }
  };
}

function RenameItem({ name, onRenamed }: { name: string; onRenamed: () => void }) {
  const { draft, saving, error, setDraft, cancel, save } = useWorkspaceRename(onRenamed);
  if (typeof draft === "string") {
    return (
      <RenameForm
        draft={draft}
        saving={saving}
        error={error}
        onDraft={setDraft}
        onSave={save}
        onCancel={cancel}
      />
    );
  }
  return (
    <MenuItem
      icon={<Pencil size={14} />}
      label={`Rename ${name}`}
      autoFocus={draft === null}
      onSelect={() => setDraft(name)}
    />
  );
}

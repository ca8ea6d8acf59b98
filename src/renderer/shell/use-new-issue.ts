import { dispatchShellCommand, leaveShellCommand } from "@quillmere/ui/keyboard/shell-command.ts";
import { useNavigate } from "./shell-context.ts";

/** Begins an issue in the list on show, else in Issues. */
export function useNewIssue(): () => void {
  const navigate = useNavigate();
  return () => {
    if (dispatchShellCommand("new-issue")) return;
    leaveShellCommand("new-issue");
    navigate.open({ kind: "issues" });
  };
}

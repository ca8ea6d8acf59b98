import { useBridge, useNavigate, useShell } from "../shell/shell-context.ts";
import { goOnAt } from "./go-on.ts";
import { quietly } from "./quietly.ts";

const SETTINGS = { kind: "settings", section: "this-mac" } as const;

/** Opens the settings where repositories are turned on for Local, which the window shows from then on. */
export function useLocalSettings(): () => void {
  const { shell } = useBridge();
  const { backend } = useShell();
  const navigate = useNavigate();
  const showLocal = async () => {
    const now = await shell.switchBackend("local");
    if (now.backend === "local") goOnAt({ route: SETTINGS });
  };
  return () => (backend === "local" ? navigate(SETTINGS) : quietly(showLocal()));
}

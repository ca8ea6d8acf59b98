import { isWhyTarget } from "@quillmere/schema/why.ts";
import type { OpenWhy } from "@quillmere/ui/why/why-opener.tsx";
import { useMemo } from "react";
import { useNavigate, useShell } from "../shell/shell-context.ts";

/** Opens the sessions behind a target in a tab of their own. Only Local can look them up. */
export function useWhyHost(): OpenWhy | null {
  const { backend } = useShell();
  const navigate = useNavigate();
  return useMemo(() => {
    if (backend !== "local") return null;
    return (target, root) => {
      if (isWhyTarget(target)) navigate.open({ kind: "commit", target, ...(root && { root }) });
    };
  }, [backend, navigate]);
}

import { useEffect, useLayoutEffect, useRef } from "react";
import { useNavigate, useRoute, useShell } from "../../shell/shell-context.ts";
import { needsFirstRun } from "./first-run-store.ts";

/** The tabs of the last time come back within it, and must not take the person out of first run. */
const HOLD_MS = 1_500;

/** Opens first run for a new person. It starts over with each backend and account. */
export function FirstRunGate() {
  const state = useShell();
  const { kind } = useRoute();
  const navigate = useNavigate();
  const isArmed = useRef(true);
  useEffect(() => {
    isArmed.current = true;
    const timer = setTimeout(() => {
      isArmed.current = false;
    }, HOLD_MS);
    return () => clearTimeout(timer);
  }, []);
  // Before anything is painted: nobody sees the screen that first run replaces.
  useLayoutEffect(() => {
    if (!isArmed.current || kind === "setup" || kind === "settings") return;
    if (needsFirstRun(state)) navigate({ kind: "setup" }, { replace: true });
    else isArmed.current = false;
  }, [state, kind, navigate]);
  return null;
}

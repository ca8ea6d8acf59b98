import { LiveReadsProvider } from "@quillmere/ui/live/use-screen-data.tsx";
import { useEffect, useState } from "react";
import { useNavigate, useShell, useTabTitle } from "../../shell/shell-context.ts";
import { FirstRunScreen } from "./first-run-screen.tsx";
import { isFirstRunDone } from "./first-run-store.ts";

/** First run happens once. From then on its address leads Home. */
export default function SetupScreen() {
  const { generation } = useShell();
  const navigate = useNavigate();
  const [isDone] = useState(isFirstRunDone);
  useTabTitle({ title: "Setup" });
  useEffect(() => {
    if (isDone) navigate({ kind: "home" }, { replace: true });
  }, [isDone, navigate]);
  if (isDone) return null;
  return (
    // It reads while no workspace can be reached yet.
    <LiveReadsProvider generation={generation} isReady>
      <FirstRunScreen />
    </LiveReadsProvider>
  );
}

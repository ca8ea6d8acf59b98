import type { UpdateStatus } from "@quillmere/schema/bridge/updates.ts";
import { useEffect, useState } from "react";
import { useBridge } from "../shell/shell-context.ts";

/** Undefined until the background process says something. */
export function useUpdateStatus(): UpdateStatus | undefined {
  const { updates } = useBridge();
  const [status, setStatus] = useState<UpdateStatus>();
  useEffect(() => {
    const end = updates.onStatus(setStatus);
    // What was pushed while the question was on its way is newer than its answer.
    updates.getStatus().then(
      (answer) => setStatus((pushed) => pushed ?? answer),
      () => {},
    );
    return end;
  }, [updates]);
  return status;
}

export interface UpdateButtonView {
  label: string;
  title: string;
}

/** Shows only an update that a restart would install. */
export function updateButtonView(
  status: UpdateStatus | undefined,
  running: string,
): UpdateButtonView | undefined {
  if (status?.status !== "ready") return undefined;
  return {
    label: "Restart to update",
    title: `Quillmere ${status.version} is downloaded. You are on ${running}. It installs when Quillmere restarts.`,
  };
}

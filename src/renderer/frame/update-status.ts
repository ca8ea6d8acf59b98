import type { UpdateStatus } from "@quillmere/schema/bridge/updates.ts";
import { useEffect, useState } from "react";
import { follow } from "../lib/follow.ts";
import { useBridge } from "../shell/shell-context.ts";

/** Undefined until the background process says something. */
export function useUpdateStatus(): UpdateStatus | undefined {
  const { updates } = useBridge();
  const [status, setStatus] = useState<UpdateStatus>();
  useEffect(() => follow(updates.onStatus, updates.getStatus, setStatus), [updates]);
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

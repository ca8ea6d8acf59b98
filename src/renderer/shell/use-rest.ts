import { noteRest } from "@quillmere/ui/live/rest.ts";
import { useEffect } from "react";
import { followChannel } from "../lib/live-channel.ts";
import { useApi, useBridge, useShell } from "./shell-context.ts";

/** Lets what the window reads again and again wait while nothing changes. Only Local tells of that. */
export function useRest(): void {
  const api = useApi();
  const { stream } = useBridge().api;
  const { backend, ready, generation } = useShell();
  const isTold = backend === "local" && ready;
  useEffect(() => {
    if (!isTold) return;
    const unfollow = followChannel(
      { api, stream, channel: "workspace", event: "rest" },
      {
        hear: (data) => noteRest(data === "true"),
        lost: () => noteRest(false),
      },
    );
    return () => {
      unfollow();
      noteRest(false);
    };
  }, [api, stream, isTold, generation]);
}

/*
 * Ties the start and cancel channels to the open streams of the window that spoke, and sends the
 * frames back to that window under the stream's id. A window gets its registry with its first
 * start.
 */
import type { HostWindow } from "@quillmere/desktop-host/host.ts";
import { IPC } from "../../../shared/channels.ts";
import type { ShellIpcDeps } from "../channels/shell-ipc-deps.ts";
import type { TrustedChannels } from "../channels/trusted-channels.ts";
import { StreamRegistry } from "./stream-registry.ts";
import { streamTarget } from "./stream-target.ts";

/** Answers that come piece by piece. They end with the page that asked for them. */
export function wireStreamChannels(
  channels: TrustedChannels,
  { controller, env }: Pick<ShellIpcDeps, "controller" | "env">,
): void {
  const registries = new Map<HostWindow, StreamRegistry>();
  channels.receive(IPC.apiStreamStart, (window, id, path, body) => {
    const registry = registries.get(window) ?? open(window);
    registry.start(id, path, body);
  });
  channels.receive(IPC.apiStreamCancel, (window, id) => registries.get(window)?.cancel(id));

  function open(window: HostWindow): StreamRegistry {
    const registry = new StreamRegistry({
      state: () => controller.getState(),
      target: (state) => streamTarget(state, env),
      push: (id, frame) => window.send(IPC.apiStreamFrame, id, frame),
    });
    registries.set(window, registry);
    // A load ends the streams but keeps the registry, so these listeners are added once for a
    // window. Closing also drops the entry, or the map would hold on to the window.
    window.on("loading", () => registry.cancelAll());
    window.on("closed", () => {
      registries.delete(window);
      registry.cancelAll();
    });
    return registry;
  }
}

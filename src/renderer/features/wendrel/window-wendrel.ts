import type { WendrelActions } from "@quillmere/ui/wendrel/actions.ts";
import { WendrelConversation } from "@quillmere/ui/wendrel/conversation.ts";
import type { Bridge } from "../../../shared/bridge.ts";
import type { DesktopApi } from "../../lib/procedures.ts";
import { bridgeTurn } from "./bridge-turn.ts";
import { desktopWendrelActions } from "./card-actions.ts";

interface WindowWendrel {
  conversation: WendrelConversation;
  actions: WendrelActions;
}

const held = new WeakMap<Bridge, WindowWendrel & { generation: number }>();

/**
 * The conversation of a window. It goes on while other tabs are on the screen, until the workspace or
 * the account changes.
 */
export function windowWendrel(bridge: Bridge, api: DesktopApi, generation: number): WindowWendrel {
  const last = held.get(bridge);
  if (last?.generation === generation) return last;
  last?.conversation.stop();
  const thisRuntimeId = async () => {
    const machine = await bridge.runtime.thisMachine().catch(() => null);
    return machine?.runtimeId;
  };
  const wendrel = {
    conversation: new WendrelConversation(bridgeTurn(bridge, thisRuntimeId)),
    actions: desktopWendrelActions(api, bridge, thisRuntimeId),
    generation,
  };
  held.set(bridge, wendrel);
  return wendrel;
}

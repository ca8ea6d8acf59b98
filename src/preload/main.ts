import { appBridge, preferencesBridge } from "./bridge.ts";
import type { BridgeScope } from "./bridge-scope.ts";

declare const request: BridgeScope["request"];
declare const send: BridgeScope["send"];
declare const on: BridgeScope["on"];
declare const expose: (name: string, object: object) => void;
declare const startArguments: string[];
declare const platform: string;

const scope: BridgeScope = { request, send, on, startArguments, platform };

/** Has to differ only among the open streams of one window. */
function newStreamId(): string {
  const [, chance = ""] = Math.random().toString(36).split(".");
  return `${Date.now().toString(36)}-${chance}`;
}

expose("quillmerePrefs", preferencesBridge(scope));
expose("quillmere", appBridge(scope, newStreamId));

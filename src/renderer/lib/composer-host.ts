import { parseHostedLocation } from "@quillmere/schema/attachment-marker.ts";
import type { AttachmentImageLoader } from "@quillmere/ui/composer/message-attachments.tsx";
import type { AttachTarget } from "@quillmere/ui/composer/use-attachments.ts";
import {
  type DictationEngine,
  systemDictationEngine,
} from "@quillmere/ui/composer/use-dictation.ts";
import { useMemo } from "react";
import type { Bridge } from "../../shared/bridge.ts";
import { useApi, useBridge, useShell } from "../shell/shell-context.ts";
import type { DesktopApi } from "./procedures.ts";

/** What a composer needs of the backend on show. */
export interface ComposerHost {
  attach: AttachTarget;
  dictation?: DictationEngine;
  loadImage?: AttachmentImageLoader;
}

/** Images that others sent are read through a session, so that its visibility counts. */
export function useComposerHost(sessionId?: string): ComposerHost {
  const { backend } = useShell();
  const bridge = useBridge();
  const api = useApi();
  return useMemo(
    () => ({
      attach: backend === "local" ? localTarget(bridge) : hostedTarget(api),
      dictation: dictationFor(bridge),
      loadImage:
        backend === "local"
          ? ({ location }) => bridge.attachments.readImage(location)
          : sessionId
            ? hostedLoader(api, sessionId)
            : undefined,
    }),
    [backend, bridge, api, sessionId],
  );
}

const localTarget = ({ attachments }: Bridge): AttachTarget => ({
  backend: "local",
  store: (file) => attachments.store(file),
});

const hostedTarget = (api: DesktopApi): AttachTarget => ({
  backend: "hosted",
  store: ({ name, mediaType, bytes }) =>
    api.mutate("attachments.upload", { name, mediaType, base64: base64Of(bytes) }),
});

/** In pieces: a call takes only so many arguments. */
function base64Of(bytes: Uint8Array): string {
  const pieces: string[] = [];
  for (let start = 0; start < bytes.length; start += 8_192) {
    pieces.push(String.fromCharCode(...bytes.subarray(start, start + 8_192)));
  }
  return btoa(pieces.join(""));
}

function hostedLoader(api: DesktopApi, sessionId: string): AttachmentImageLoader {
  return async ({ location }) => {
    const sha256 = parseHostedLocation(location)?.sha256;
    const image = sha256 && (await api.query("attachments.read", { sessionId, sha256 }));
    return image ? `data:${image.mediaType};base64,${image.base64}` : null;
  };
}

function dictationFor({ startDictation }: Bridge): DictationEngine | undefined {
  return (
    startDictation &&
    systemDictationEngine(
      startDictation,
      "Dictate with macOS. Your Mac turns speech into text, and you read it before you send.",
    )
  );
}

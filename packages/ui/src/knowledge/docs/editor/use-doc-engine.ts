import { useEffect, useEffectEvent, useState, useSyncExternalStore } from "react";
import { usePlatform } from "../../../keyboard/shortcut.tsx";
import { holds } from "../../../keyboard/shortcuts.ts";
import type { DocSession } from "../session.ts";
import { DocEngine, type DocEngineOptions } from "./doc-engine.ts";
import type { DocView } from "./doc-view.ts";
import type { OpenPlace } from "./unsent-keeper.ts";
import { openUnsentPlace } from "./unsent-place.ts";

/** Docs that were open last, for their steps back. */
const closed = new Map<string, DocSession>();
const MOST_CLOSED = 8;

interface DocEngineUse extends Pick<DocEngineOptions, "api" | "connect" | "initial" | "me"> {
  /** The person saved by key, and a version holds the text now. */
  onKeySave?: () => void;
}

/** The engine of one open doc and what to draw of it. Another doc needs another place in the tree. */
export function useDocEngine({ onKeySave, ...options }: DocEngineUse): {
  engine: DocEngine;
  view: DocView;
} {
  const { initial, me } = options;
  const { entityId } = initial.doc;
  const name = `${me}:${entityId}`;
  const [engine] = useState(() => {
    const owner = { entityId, me };
    const openPlace: OpenPlace = (wanted) => openUnsentPlace(owner, wanted);
    return new DocEngine({ ...options, openPlace, last: closed.get(name) });
  });
  const view = useSyncExternalStore(engine.subscribe, engine.getSnapshot);

  useEffect(() => {
    const hide = () => engine.hide();
    engine.start();
    window.addEventListener("pagehide", hide);
    return () => {
      window.removeEventListener("pagehide", hide);
      keepClosed(name, engine.session);
      void engine.stop();
    };
  }, [engine, name]);
  useEffect(() => engine.setDoc(initial.doc), [engine, initial.doc]);

  const platform = usePlatform();
  const saveByKey = useEffectEvent(async (press: KeyboardEvent) => {
    const isS = press.code === "KeyS" || press.key.toLowerCase() === "s";
    if (!isS || !holds(press, ["mod"], platform)) return;
    press.preventDefault();
    if ((await engine.saveByKey()) !== undefined) onKeySave?.();
  });
  useEffect(() => {
    const onKeyDown = (press: KeyboardEvent) => void saveByKey(press);
    window.addEventListener("keydown", onKeyDown);
    return () => window.removeEventListener("keydown", onKeyDown);
  }, []);
  return { engine, view };
}

function keepClosed(name: string, session: DocSession): void {
  closed.delete(name);
  closed.set(name, session);
  const [oldest = ""] = closed.keys();
  if (closed.size > MOST_CLOSED) closed.delete(oldest);
}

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

/** Those whose screen was left while something typed there was still on its way. */
const busy = new Map<string, DocEngine>();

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
    const left = busy.get(name);
    if (left) return left;
    const owner = { entityId, me };
    const openPlace: OpenPlace = (wanted) => openUnsentPlace(owner, wanted);
    return new DocEngine({ ...options, openPlace, last: closed.get(name) });
  });
  const view = useSyncExternalStore(engine.subscribe, engine.getSnapshot);

  useEffect(() => {
    const hide = () => engine.hide();
    if (busy.get(name) === engine) busy.delete(name);
    else engine.start();
    window.addEventListener("pagehide", hide);
    return () => {
      keepClosed(name, engine.session);
      leave(name, engine, () => window.removeEventListener("pagehide", hide));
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

/** The engine goes on until all has landed, or the doc refuses it. Who comes back sooner finds it as it was. */
function leave(name: string, engine: DocEngine, done: () => void): void {
  const stop = () => {
    done();
    void engine.stop();
  };
  if (!engine.isSending) {
    stop();
    return;
  }
  busy.set(name, engine);
  const unsubscribe = engine.subscribe(() => {
    const isBack = busy.get(name) !== engine;
    if (!isBack && engine.isSending) return;
    unsubscribe();
    if (isBack) done();
    else {
      busy.delete(name);
      stop();
    }
  });
}

function keepClosed(name: string, session: DocSession): void {
  closed.delete(name);
  closed.set(name, session);
  const [oldest = ""] = closed.keys();
  if (closed.size > MOST_CLOSED) closed.delete(oldest);
}

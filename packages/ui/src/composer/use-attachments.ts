import type { AttachmentRef } from "@quillmere/session-runtime/attachment-markers.ts";
import {
  ATTACHMENT_LIMITS,
  type AttachmentKind,
  classifyAttachment,
  refusalFor,
} from "@quillmere/session-runtime/attachments.ts";
import { useEffect, useRef, useState } from "react";
import { ipcSentence } from "../errors/sentence.ts";
import { pastedName } from "./transfer.ts";

/** Where one composer's files are kept. */
export interface AttachTarget {
  backend: "local" | "hosted";
  /** Answers the file's location, or fails with a sentence. */
  store(file: {
    name: string;
    mediaType: string;
    bytes: Uint8Array;
  }): Promise<{ location: string }>;
}

export interface ComposerAttachment {
  id: string;
  kind: AttachmentKind;
  name: string;
  /** In bytes. */
  size: number;
  status: "saving" | "ready" | "failed";
  /** A local address of an image's own bytes. */
  previewUrl?: string;
  location?: string;
  /** Why it could not be saved. */
  error?: string;
}

export interface AttachmentTrayState {
  items: readonly ComposerAttachment[];
  /** Why files of the last add were refused. */
  notice?: string;
  saving: boolean;
  ready: readonly AttachmentRef[];
  add(files: readonly File[], way?: "pick" | "drop" | "paste"): void;
  remove(id: string): void;
  /** Shows again, without pictures, what an earlier tray has saved. */
  putBack(saved: readonly ComposerAttachment[]): void;
  /** Takes away what has been sent. What was added since then stays. */
  removeSent(sent: readonly ComposerAttachment[]): void;
}

const PASTED_IMAGE = /^image\.\w+$/;
const COUNT_REFUSAL = `A message can carry up to ${ATTACHMENT_LIMITS.maxCount} attachments.`;

let count = 0;
const nextId = () => `att-${count++}`;

/** The files that travel with the next message. Each is saved as soon as it is accepted. */
export function useAttachments(target: AttachTarget | undefined): AttachmentTrayState {
  const [items, setItems] = useState<readonly ComposerAttachment[]>([]);
  const [notice, setNotice] = useState<string>();
  const pastedImages = useRef(0);
  const shown = useRef(items);
  shown.current = items;
  useEffect(() => () => shown.current.forEach(release), []);

  const update = (id: string, change: Partial<ComposerAttachment>) =>
    setItems((all) => all.map((item) => (item.id === id ? { ...item, ...change } : item)));

  const save = async ({ id, name }: ComposerAttachment, file: File, to: AttachTarget) => {
    try {
      const bytes = new Uint8Array(await file.arrayBuffer());
      const { location } = await to.store({ name, mediaType: file.type, bytes });
      update(id, { status: "ready", location });
    } catch (failure) {
      const error = ipcSentence(failure, `${name} could not be attached.`);
      update(id, { status: "failed", error });
    }
  };

  const removeAll = (isGone: (item: ComposerAttachment) => boolean) => {
    items.filter(isGone).forEach(release);
    setItems((all) => all.filter((item) => !isGone(item)));
  };

  return {
    items,
    notice,
    saving: items.some(({ status }) => status === "saving"),
    ready: items.flatMap(({ kind, name, status, location }) =>
      status === "ready" && location !== undefined ? [{ kind, name, location }] : [],
    ),
    add(files, way = "pick") {
      if (!target || files.length === 0) return;
      const room = Math.max(0, ATTACHMENT_LIMITS.maxCount - items.length);
      const refusals = files.length > room ? [COUNT_REFUSAL] : [];
      const added = files.slice(0, room).flatMap((given) => {
        const file = way === "paste" ? named(given, pastedImages) : given;
        const refusal = refusalFor(file, target.backend);
        const kind = classifyAttachment(file.name, file.type);
        if (refusal || !kind) {
          refusals.push(refusal ?? "");
          return [];
        }
        return [{ file, item: newAttachment(file, kind) }];
      });
      setNotice(refusals.join(" ") || undefined);
      setItems((all) => [...all, ...added.map(({ item }) => item)]);
      for (const { file, item } of added) void save(item, file, target);
    },
    remove: (id) => removeAll((item) => item.id === id),
    putBack: (saved) =>
      setItems((all) => [...saved.map((item) => ({ ...item, previewUrl: undefined })), ...all]),
    removeSent(sent) {
      const ids = new Set(sent.map(({ id }) => id));
      removeAll((item) => ids.has(item.id));
      setNotice(undefined);
    },
  };
}

function named(file: File, pastedImages: { current: number }): File {
  if (!PASTED_IMAGE.test(file.name)) return file;
  pastedImages.current += 1;
  return new File([file], pastedName(file, pastedImages.current), { type: file.type });
}

function newAttachment(file: File, kind: AttachmentKind): ComposerAttachment {
  const { name, size } = file;
  const previewUrl = kind === "image" ? previewOf(file) : undefined;
  return { id: nextId(), kind, name, size, status: "saving", previewUrl };
}

function previewOf(file: File): string | undefined {
  try {
    return URL.createObjectURL(file);
  } catch {
    return undefined;
  }
}

function release({ previewUrl }: ComposerAttachment): void {
  if (previewUrl) URL.revokeObjectURL(previewUrl);
}

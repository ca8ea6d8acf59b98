import { type AttachmentKind, formatBytes } from "@quillmere/session-runtime/attachments.ts";
import { File, LoaderCircle, X } from "lucide-react";
import { PlainButton } from "../controls/plain-button.tsx";
import styles from "./attachments.module.css";
import type { ComposerAttachment } from "./use-attachments.ts";

export interface AttachmentTrayProps {
  items: readonly ComposerAttachment[];
  previews: ReadonlyMap<string, string>;
  onRemove: (id: string) => void;
}

/** The files of the message that is being written. */
export function AttachmentTray({ items, previews, onRemove }: AttachmentTrayProps) {
  if (items.length === 0) return null;
  return (
    <ul className={styles.tray} aria-label="Attachments">
      {items.map((item) => (
        <Tile
          key={item.id}
          item={item}
          previewUrl={previews.get(item.id)}
          onRemove={() => onRemove(item.id)}
        />
      ))}
    </ul>
  );
}

interface TileProps {
  item: ComposerAttachment;
  previewUrl?: string;
  onRemove: () => void;
}

function Tile({ item, previewUrl, onRemove }: TileProps) {
  const { kind, name, size, status, error } = item;
  const told = formatBytes(size);
  return (
    <li
      className={styles.tile}
      data-status={status}
      data-image={previewUrl !== undefined}
      title={status === "failed" ? error : `${name}, ${told}`}
    >
      {previewUrl ? (
        <img src={previewUrl} alt={name} />
      ) : (
        <>
          <KindBadge kind={kind} />
          <span className={styles.words}>
            <span>{name}</span>
            <small>{status === "failed" ? "Not attached" : told}</small>
          </span>
        </>
      )}
      {status === "saving" && (
        <span className={styles.saving} role="status" aria-label="Attaching">
          <LoaderCircle size={16} />
        </span>
      )}
      <PlainButton className={styles.remove} aria-label={`Remove ${name}`} onClick={onRemove}>
        <X size={12} />
      </PlainButton>
    </li>
  );
}

export function KindBadge({ kind }: { kind: AttachmentKind }) {
  const word = { image: "IMG", pdf: "PDF", file: undefined }[kind];
  return <span className={styles.badge}>{word ?? <File size={14} />}</span>;
}

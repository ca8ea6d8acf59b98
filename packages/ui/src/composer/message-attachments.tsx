import { parseHostedLocation } from "@quillmere/schema/attachment-marker.ts";
import {
  type ParsedAttachment,
  parseAttachments,
} from "@quillmere/session-runtime/attachment-markers.ts";
import { createContext, useContext, useEffect, useState } from "react";
import { PlainButton } from "../controls/plain-button.tsx";
import { KindBadge } from "./attachment-tray.tsx";
import styles from "./attachments.module.css";

/** A data address of an image that a message carries, or nothing when it can't be shown. */
export type AttachmentImageLoader = (
  attachment: ParsedAttachment,
) => Promise<string | null | undefined>;

/** How the messages below load their images. */
export const AttachmentLoaderContext = createContext<AttachmentImageLoader | undefined>(undefined);

/** The files that a sent message names, under its words. */
export function MessageAttachments({ text }: { text: string }) {
  const load = useContext(AttachmentLoaderContext);
  const attachments = parseAttachments(text);
  if (attachments.length === 0) return null;
  return (
    <ul className={styles.sent} aria-label="Attachments">
      {attachments.map((attachment) => (
        <li key={attachment.index}>
          {attachment.kind === "image" && load ? (
            <ImageThumb attachment={attachment} load={load} />
          ) : (
            <FileChip attachment={attachment} />
          )}
        </li>
      ))}
    </ul>
  );
}

interface ImageThumbProps {
  attachment: ParsedAttachment;
  load: AttachmentImageLoader;
}

function ImageThumb({ attachment, load }: ImageThumbProps) {
  const { location, name } = attachment;
  /** Null: there is nothing to show. */
  const [image, setImage] = useState<string | null>();
  useEffect(() => {
    let isWanted = true;
    const show = (address: string | null) => isWanted && setImage(address);
    setImage(undefined);
    load(attachment).then(
      (address) => show(address ?? null),
      () => show(null),
    );
    return () => {
      isWanted = false;
    };
  }, [location, load]);
  if (image === null) return <FileChip attachment={attachment} />;
  if (image === undefined) return <span className={styles.thumb} />;
  return (
    <PlainButton aria-label={`Open ${name}`} title={name} onClick={() => window.open(image)}>
      <img className={styles.thumb} src={image} alt={name} />
    </PlainButton>
  );
}

function FileChip({ attachment: { kind, name, location } }: { attachment: ParsedAttachment }) {
  return (
    <span className={styles.chip} title={parseHostedLocation(location) ? name : location}>
      <KindBadge kind={kind} />
      <span>{name}</span>
    </span>
  );
}

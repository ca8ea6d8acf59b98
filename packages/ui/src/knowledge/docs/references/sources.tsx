import { stripMarkdown } from "@quillmere/schema/plain-text.ts";
import type { GeneratedProvenance, ProvenanceLine } from "@quillmere/schema/procedures/docs.ts";
import { joinNames, plural } from "@quillmere/schema/words.ts";
import { Fragment, useMemo } from "react";
import { absoluteTime, dayLabel, useNow } from "../../../format/time.tsx";
import { sessionHref } from "../../../links/hrefs.ts";
import { UiLink } from "../../../links/link.tsx";
import styles from "./sources.module.css";

/** A day inside a sentence: "today", "on Oct 14". */
function when(instant: string, now: number): string {
  const day = dayLabel(instant, now);
  return day === "Today" || day === "Yesterday" ? day.toLowerCase() : `on ${day}`;
}

/** The words alone: another line break is no change. */
const squash = (text: string) => text.replaceAll(/\s+/g, " ").trim();

/** What a doc was written from. */
export function writtenFrom({ kind, sessions, remembered }: GeneratedProvenance): string {
  const counts = [
    sessions > 0 && plural(sessions, "session"),
    remembered > 0 && plural(remembered, "remembered note"),
  ].filter((count) => typeof count === "string");
  const start = kind === "repository" ? "Working notes for this repository, written" : "Written";
  return `${start} from ${joinNames(counts) || "the workspace’s sessions"}`;
}

/** Says under its title that a doc was written from sessions; its lines are kept free until it is read. */
export function DocWrittenNote({ generated }: { generated?: GeneratedProvenance }) {
  const now = useNow();
  if (!generated) return <p className={styles.written} />;
  const { writtenAt, editedSince } = generated;
  return (
    <p className={styles.written}>
      {writtenFrom(generated)}, last written{" "}
      <time dateTime={writtenAt} title={absoluteTime(writtenAt)}>
        {when(writtenAt, now)}
      </time>
      . Where each line was learned is listed with it. When it is written again, edits people made
      are kept.{editedSince && " People have changed it since."}
    </p>
  );
}

export interface DocSourcesProps {
  generated: GeneratedProvenance;
  text: string;
  /** The name of a principal; nothing for one that left. */
  nameOf: (principalId: string) => string | undefined;
}

/** Each line of a written doc with where it was learned. */
export function DocSources({ generated, text, nameOf }: DocSourcesProps) {
  const kept = useMemo(() => {
    const words = squash(text);
    return generated.lines.map((line) => words.includes(squash(line.text)));
  }, [generated, text]);
  return (
    <section className={styles.part} aria-label="Where each line came from">
      <h2>Where each line came from</h2>
      {generated.lines.map((line, index) =>
        line.kind === "heading" ? (
          <h3 key={index}>{stripMarkdown(line.text)}</h3>
        ) : (
          <SourceRow key={index} line={line} isCurrent={kept[index] ?? false} nameOf={nameOf} />
        ),
      )}
    </section>
  );
}

interface SourceRowProps extends Pick<DocSourcesProps, "nameOf"> {
  line: ProvenanceLine;
  /** The doc still says it. */
  isCurrent: boolean;
}

function SourceRow({ line, isCurrent, nameOf }: SourceRowProps) {
  const { text, origin, hiddenSources: hidden } = line;
  return (
    <div className={styles.source} data-changed={!isCurrent || undefined}>
      <p>{stripMarkdown(text)}</p>
      <div>
        {origin === "person" ? (
          <span>Edited by {editors(line, nameOf)}</span>
        ) : (
          <LineSources sources={line.sources} />
        )}
        {hidden > 0 && <span>{plural(hidden, "source")} you cannot open</span>}
        {origin === "written" && !isCurrent && <span>Changed since it was written</span>}
      </div>
    </div>
  );
}

const editors = ({ correctedBy }: ProvenanceLine, nameOf: SourceRowProps["nameOf"]) =>
  correctedBy.map((id) => nameOf(id) ?? "Someone").join(", ") || "a person";

function LineSources({ sources }: Pick<ProvenanceLine, "sources">) {
  const now = useNow();
  const remembered = sources.filter(({ sessionId }) => !sessionId).length;
  const learnedAt = sources
    .map((source) => source.learnedAt)
    .sort()
    .at(-1);
  return (
    <>
      {sources.map(({ eventId, sessionId, sessionEntityId: entityId, sessionTitle }) => {
        const title = sessionTitle || "Untitled session";
        if (!sessionId) return <Fragment key={eventId} />;
        if (!entityId) return <span key={eventId}>{title}</span>;
        return (
          <UiLink key={eventId} href={sessionHref({ entityId, sessionId })}>
            {title}
          </UiLink>
        );
      })}
      {remembered > 0 && (
        <span>{remembered === 1 ? "Remembered" : `${remembered} remembered`}</span>
      )}
      {learnedAt && (
        <time dateTime={learnedAt} title={absoluteTime(learnedAt)}>
          {dayLabel(learnedAt, now)}
        </time>
      )}
    </>
  );
}

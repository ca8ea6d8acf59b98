import type { SessionDocMode } from "@quillmere/schema/events/docs.ts";
import type { SessionDocRow } from "@quillmere/schema/procedures/session-records.ts";
import { FileText, Plus, X } from "lucide-react";
import { useEffect, useState } from "react";
import { QuietButton } from "../controls/button.tsx";
import { IconButton } from "../controls/icon-button.tsx";
import { useFormInPlace } from "../keyboard/use-opener.ts";
import { DOC_MODES } from "../knowledge/docs/doc-modes.ts";
import { docHref } from "../links/hrefs.ts";
import { UiLink } from "../links/link.tsx";
import { RailCaption } from "../screen/rail.tsx";
import { type DocChoice, DocPicker } from "./doc-picker.tsx";
import styles from "./session-docs.module.css";

const UNREACHABLE = "Quillmere could not be reached. Try again in a moment.";

type Answer<Data> = { ok: true; data: Data } | { ok: false; error: string };

/** How a panel reads and changes the docs of one session. */
export interface SessionDocsClient {
  list(): Promise<readonly SessionDocRow[]>;
  /** `delivery`: "now" when something runs the agent and hands it the doc. */
  attach(
    docEntityId: string,
    mode: SessionDocMode,
  ): Promise<Answer<{ docs: readonly SessionDocRow[]; delivery: string }>>;
  detach(docEntityId: string): Promise<Answer<readonly SessionDocRow[]>>;
  allDocs(): Promise<readonly DocChoice[]>;
}

export interface SessionDocsProps {
  client: SessionDocsClient;
  /** The agent is not at work: a doc alone wakes it up for no turn. */
  isWaiting?: boolean;
  /** Id of the newest message that the agent has or will have. */
  newestMessage?: string;
  /** Only who may steer the agent says what it works from. */
  isReader?: boolean;
}

/** The docs that a session's agent works from. */
export function SessionDocs(props: SessionDocsProps) {
  const { client, isWaiting = false, newestMessage, isReader } = props;
  const [docs, setDocs] = useState<readonly SessionDocRow[]>();
  const picker = useFormInPlace();
  const [told, setTold] = useState<{ line: string; after?: string }>();
  // What was to come with the next message has come with it.
  const status = told?.after === newestMessage ? told?.line : undefined;
  const [error, setError] = useState<string>();

  useEffect(() => {
    let isShown = true;
    client.list().then(
      (listed) => isShown && setDocs(listed),
      () => isShown && setError("Couldn't load this session's docs."),
    );
    return () => {
      isShown = false;
    };
  }, [client]);

  const attach = async ({ entityId, title }: DocChoice, mode: SessionDocMode) => {
    setError(undefined);
    const answer = await client.attach(entityId, mode).catch(unreachable);
    if (!answer.ok) return setError(answer.error);
    setDocs(answer.data.docs);
    picker.close();
    const line = attachedLine(title, answer.data.delivery, isWaiting);
    setTold({ line, after: newestMessage });
  };
  const detach = async (docEntityId: string) => {
    setError(undefined);
    const answer = await client.detach(docEntityId).catch(unreachable);
    if (!answer.ok) return setError(answer.error);
    setDocs(answer.data);
    setTold(undefined);
  };

  if (isReader && !error && !docs?.length) return null;
  return (
    <section>
      <RailCaption
        action={
          !picker.isOpen &&
          !isReader && (
            <QuietButton ref={picker.opener} size="small" onClick={picker.open}>
              <Plus size={13} aria-hidden />
              Attach
            </QuietButton>
          )
        }
      >
        Docs
      </RailCaption>
      {docs?.length === 0 && !picker.isOpen && (
        <p className={styles.note}>
          No docs. Attach one to give the agent the team’s conventions, a runbook or a design.
        </p>
      )}
      <ul>
        {docs?.map(({ docEntityId, title, mode }) => (
          <li key={docEntityId} className={styles.doc}>
            <FileText size={14} aria-hidden />
            <UiLink href={docHref({ entityId: docEntityId })}>{title}</UiLink>
            <em title={DOC_MODES[mode].hint}>{DOC_MODES[mode].short}</em>
            {!isReader && (
              <IconButton
                size="small"
                className={styles.detach}
                label={`Detach ${title}`}
                onClick={() => void detach(docEntityId)}
              >
                <X />
              </IconButton>
            )}
          </li>
        ))}
      </ul>
      {picker.isOpen && (
        <DocPicker
          exclude={new Set(docs?.map(({ docEntityId }) => docEntityId))}
          loadDocs={client.allDocs}
          onPick={(doc, mode) => void attach(doc, mode)}
          onCancel={picker.close}
        />
      )}
      {status && (
        <p role="status" className={styles.note}>
          {status}
        </p>
      )}
      {error && (
        <p role="alert" className={`${styles.note} ${styles.error}`}>
          {error}
        </p>
      )}
    </section>
  );
}

function attachedLine(title: string, delivery: string, isWaiting: boolean): string {
  if (delivery !== "now") {
    return `${title} will be in the agent's context when the session next starts.`;
  }
  return isWaiting
    ? `${title} goes to the agent with the next message.`
    : `The agent was sent ${title}.`;
}

const unreachable = () => ({ ok: false as const, error: UNREACHABLE });

import type {
  NativeMoveReport,
  TrackerConnection,
  TrackerEntry,
  TrackerSyncStatus,
} from "@quillmere/schema/procedures/integrations.ts";
import { RotateCw } from "lucide-react";
import { useState } from "react";
import { DangerButton, QuietButton, SecondaryButton } from "../controls/button.tsx";
import { SecondaryLink } from "../controls/button-link.tsx";
import { InlineCode } from "../controls/inline-code.tsx";
import { Pill } from "../controls/pill.tsx";
import { useFormInPlace } from "../keyboard/use-opener.ts";
import { type Fact, Facts } from "../screen/facts.tsx";
import styles from "./integrations.module.css";
import { Note } from "./note.tsx";
import type { SettingsResult } from "./settings-result.ts";
import {
  allowWritesHref,
  canMove,
  connectHref,
  isOnOnePersonsKey,
  liveSentence,
  moveSentence,
  scopeLabel,
  syncSentence,
} from "./tracker-words.ts";
import type { TrackerWrites } from "./tracker-writes.ts";
import { WebFlow } from "./web-flow.tsx";

export interface ConnectedTrackerProps extends TrackerWrites {
  entry: TrackerEntry;
  connection: TrackerConnection;
  status: TrackerSyncStatus;
  now: number;
}

/** A tracker that the workspace syncs from: how it is, and what can be done with it. */
export function ConnectedTracker(props: ConnectedTrackerProps) {
  const { entry, connection, status, onResync, onDisconnect, onOpenWeb } = props;
  const { id, displayName, oauth } = entry;
  const question = useFormInPlace();
  const [error, setError] = useState<string>();
  const run = async (write: () => Promise<SettingsResult>) => {
    setError(undefined);
    const result = await write();
    if (!result.ok) setError(result.error);
  };
  const isOauth = connection.credentialKind === "oauth";
  return (
    <section className={styles.card} aria-label={displayName}>
      <header>
        <div>
          <h3>
            {displayName}
            <Health status={status} />
          </h3>
          <p>
            {connection.account?.name ?? "A workspace"} · {scopeLabel(connection.scope)}
            {isOauth && ` · Authorized in ${displayName}`}
            {!isOauth && connection.credentialHint && (
              <>
                {" · "}
                <code>{connection.credentialHint}</code>
              </>
            )}
          </p>
        </div>
        <SecondaryButton
          disabled={status.running}
          onClick={() => void run(() => onResync(id, false))}
        >
          <RotateCw size={14} className={status.running ? styles.turning : undefined} />
          Resync
        </SecondaryButton>
        <SecondaryButton
          disabled={status.running}
          title="Re-read everything, and try live updates again if they are off"
          onClick={() => void run(() => onResync(id, true))}
        >
          Full resync
        </SecondaryButton>
      </header>
      <div className={styles.facts}>
        <Facts names={96} facts={factsOf(props, setError)} />
      </div>
      {isOnOnePersonsKey(entry) && oauth?.available && (
        <div className={styles.asks}>
          <p>
            Connected with one person's API key, which stops working when they leave {displayName}.
            Switch to the workspace's own authorization; syncing carries on, and the key is
            replaced.
          </p>
          <WebFlow as={SecondaryLink} size="small" href={connectHref(entry)} onOpenWeb={onOpenWeb}>
            Switch to {displayName} sign-in
          </WebFlow>
        </div>
      )}
      {error && (
        <div className={styles.asks}>
          <Note tone="fail">{error}</Note>
        </div>
      )}
      <footer className={styles.foot}>
        {question.isOpen ? (
          <>
            <p className={styles.ask}>
              {isOauth
                ? `Stop syncing and give the authorization back to ${displayName}?`
                : "Stop syncing and delete the stored key?"}{" "}
              Issues already synced stay.
            </p>
            <DangerButton
              size="small"
              onClick={() => void run(() => onDisconnect(id)).then(question.close)}
            >
              Disconnect
            </DangerButton>
            <SecondaryButton autoFocus size="small" onClick={question.close}>
              Cancel
            </SecondaryButton>
          </>
        ) : (
          <QuietButton ref={question.opener} size="small" onClick={question.open}>
            Disconnect {displayName}
          </QuietButton>
        )}
      </footer>
    </section>
  );
}

function Health({ status: { running, ok } }: { status: TrackerSyncStatus }) {
  if (running) return <Pill tone="run">Syncing</Pill>;
  return ok ? <Pill tone="done">Connected</Pill> : <Pill tone="fail">Needs attention</Pill>;
}

function factsOf(props: ConnectedTrackerProps, onError: (error?: string) => void): Fact[] {
  const { entry, connection, status, now } = props;
  const { neverSynced, itemsCreated, itemsUpdated, lastError, live, skippedScopes } = status;
  const counts = neverSynced ? "" : ` · ${itemsCreated} created, ${itemsUpdated} updated`;
  const canTellByHand =
    !live.registered && entry.webhookUrl && connection.credentialKind !== "oauth";
  return [
    { name: "Sync", value: `${syncSentence(status, now)}${counts}` },
    ...(lastError
      ? [{ name: "Last error", value: <span className={styles.problem}>{lastError}</span> }]
      : []),
    {
      name: "Live updates",
      value: (
        <>
          {liveSentence(status, now)}
          {live.error && <p className={styles.quiet}>{live.error}</p>}
          {canTellByHand && (
            <p className={styles.quiet}>
              To turn them on by hand, add a webhook in {entry.displayName} for{" "}
              <InlineCode>{entry.webhookUrl}</InlineCode>, then run Full resync with an admin key.
            </p>
          )}
        </>
      ),
    },
    { name: "Issues", value: <Issues {...props} onError={onError} /> },
    ...(skippedScopes.length > 0
      ? [
          {
            name: "Not synced",
            value: `${skippedScopes.map(({ name }) => name).join(", ")} (private)`,
          },
        ]
      : []),
  ];
}

interface IssuesProps extends ConnectedTrackerProps {
  onError: (error?: string) => void;
}

/** Whether what is saved here reaches the tracker. */
function Issues({ entry, onMove, onOpenWeb, onError }: IssuesProps) {
  const { displayName, writable, oauth } = entry;
  if (writable === undefined) {
    return `Issues saved here are saved in ${displayName} with the connected key; ${displayName} decides what it allows.`;
  }
  if (writable) {
    return (
      <>
        New issues and edits made in Quillmere are saved in {displayName}, with its refs, states and
        links.
        <NativeMove tracker={displayName} onMove={onMove} onError={onError} />
      </>
    );
  }
  const purpose = oauth?.writeScopes?.find(({ scope }) => scope === "write")?.purpose;
  return (
    <>
      Read-only. Quillmere cannot create or change issues in {displayName} yet, so saving an issue
      here is refused until an admin allows it.
      {oauth?.available && (
        <div className={styles.action}>
          <WebFlow
            as={SecondaryLink}
            size="small"
            href={allowWritesHref(entry)}
            onOpenWeb={onOpenWeb}
          >
            Allow Quillmere to write issues
          </WebFlow>
          {purpose && <span>{purpose}</span>}
        </div>
      )}
    </>
  );
}

interface NativeMoveProps extends Pick<TrackerWrites, "onMove"> {
  tracker: string;
  onError: (error?: string) => void;
}

/** The first click only looks what could move. */
function NativeMove({ tracker, onMove, onError }: NativeMoveProps) {
  const [last, setLast] = useState<{ report: NativeMoveReport; isDryRun: boolean }>();
  const [isBusy, setBusy] = useState(false);
  const isOffered = last?.isDryRun === true && canMove(last.report);
  const move = async () => {
    setBusy(true);
    onError(undefined);
    const result = await onMove(!isOffered);
    setBusy(false);
    if (result.ok) setLast({ report: result.data, isDryRun: !isOffered });
    else onError(result.error);
  };
  return (
    <div className={styles.action}>
      <SecondaryButton size="small" disabled={isBusy} onClick={() => void move()}>
        {isOffered ? `Move them to ${tracker}` : `Move native issues to ${tracker}`}
      </SecondaryButton>
      {last && <span>{moveSentence(last.report, tracker)}</span>}
    </div>
  );
}

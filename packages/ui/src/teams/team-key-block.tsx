import {
  type RepositoryKeyState,
  TEAM_KEY_MARKER,
  type TeamKeysView,
} from "@quillmere/schema/bridge/team-keys.ts";
import { type FormEvent, useState } from "react";
import { SecondaryButton } from "../controls/button.tsx";
import { QuietLink, TextButton } from "../controls/button-link.tsx";
import { TextArea } from "../controls/field.tsx";
import { type Outcome, outcomeOf } from "../errors/outcome.ts";
import { useScreenData } from "../live/use-screen-data.tsx";
import { SettingsSectionBlock } from "../settings/settings-rows.tsx";
import styles from "./team-block.module.css";
import { keyStatusLine, keyStatusOf } from "./team-key.ts";

/** What the block asks of this computer. */
export interface TeamKeyPort {
  keys: () => Promise<TeamKeysView>;
  addKey: (
    key: string,
    path?: string | null,
  ) => Promise<Outcome<{ id: string; notice: string | null; shared: string[] }>>;
}

export interface TeamKeyBlockProps {
  port: TeamKeyPort;
  onChooseRepositories: () => void;
}

const canShare = ({ remote, error }: RepositoryKeyState) => remote && error === null;

/** Where the key stands that opens what a team shares, and a way to add it by hand. */
export function TeamKeyBlock({ port, onChooseRepositories }: TeamKeyBlockProps) {
  const { data, failure, reload } = useScreenData(() => port.keys(), "team-keys");
  const sharing = data?.repositories.filter(canShare) ?? [];
  return (
    <SettingsSectionBlock
      title="Team key"
      detail="Your team shares sessions, memories and issues through each repository's git. The team key lets each computer search what is shared without the index spelling it out. It is made on the first share and sent from computer to computer, end to end encrypted. It stays on each teammate's computer, never in git or on Quillmere's servers."
    >
      <div className={styles.block}>
        {failure && (
          <>
            <p className={styles.quiet}>{failure.message || "Could not read your repositories."}</p>
            <SecondaryButton onClick={() => void reload()}>Try again</SecondaryButton>
          </>
        )}
        {!failure && !data && <p className={styles.quiet}>Reading your repositories.</p>}
        {data && sharing.length === 0 && (
          <>
            <p className={styles.quiet}>
              Your team shares through a repository's git. Turn on saving in a repository with a git
              remote first.
            </p>
            <SecondaryButton onClick={onChooseRepositories}>Choose repositories</SecondaryButton>
          </>
        )}
        {data && sharing.length > 0 && (
          <>
            <ul>
              {data.repositories.map((repository) => (
                <li key={repository.path}>
                  {keyStatusLine(repository)}
                  {repository.sharingOff && <p className={styles.quiet}>{repository.sharingOff}</p>}
                </li>
              ))}
            </ul>
            <ByHand port={port} repositories={sharing} onAdded={() => void reload()} />
            {sharing.some((repository) => keyStatusOf(repository) === "held") && (
              <p className={styles.quiet}>
                Your team's shared work: <QuietLink href="/sessions">Sessions</QuietLink>
                <QuietLink href="/knowledge">Memories</QuietLink>
                <QuietLink href="/issues">Issues</QuietLink>
              </p>
            )}
          </>
        )}
      </div>
    </SettingsSectionBlock>
  );
}

interface ByHandProps {
  port: TeamKeyPort;
  repositories: readonly RepositoryKeyState[];
  onAdded: () => void;
}

function ByHand({ port, repositories, onAdded }: ByHandProps) {
  const [choice, setChoice] = useState<boolean>();
  const [key, setKey] = useState("");
  const [isBusy, setBusy] = useState(false);
  const [outcome, setOutcome] = useState<Awaited<ReturnType<TeamKeyPort["addKey"]>>>();
  const isOpen = choice ?? repositories.some((one) => keyStatusOf(one) === "by_hand");
  const target =
    repositories.find((one) => ["waiting", "by_hand"].includes(keyStatusOf(one))) ??
    repositories[0];

  const add = async (event: FormEvent) => {
    event.preventDefault();
    if (isBusy || key.trim() === "") return;
    setBusy(true);
    setOutcome(undefined);
    const added = await outcomeOf(
      () => port.addKey(key, target?.path),
      "The key could not be added. Try again.",
    );
    setBusy(false);
    setOutcome(added);
    if (!added.ok) return;
    setKey("");
    onAdded();
  };
  return (
    <>
      <TextButton quiet aria-expanded={isOpen} onClick={() => setChoice(!isOpen)}>
        {isOpen ? "Hide adding a key by hand" : "Add a key by hand"}
      </TextButton>
      {isOpen && (
        <form className={styles.block} onSubmit={add}>
          <p className={styles.quiet}>
            Only for computers that are never online at the same time. A teammate runs quillmere
            memory key show in the repository and hands you the key in person or through a password
            manager. It is checked against the repository's git before it is kept.
          </p>
          <TextArea
            mono
            rows={2}
            label="Team key"
            placeholder={`${TEAM_KEY_MARKER}…`}
            readOnly={isBusy}
            value={key}
            onValueChange={setKey}
            error={outcome?.ok === false ? outcome.message : undefined}
          />
          <SecondaryButton type="submit" disabled={isBusy || key.trim() === ""}>
            {isBusy ? "Adding" : "Add the key"}
          </SecondaryButton>
        </form>
      )}
      {outcome?.ok && (
        <div role="status">
          <p>Added team key {outcome.id} to this Mac.</p>
          {outcome.notice && <p>{outcome.notice}</p>}
          {outcome.shared.map((line) => (
            <p key={line}>{line.trim()}</p>
          ))}
        </div>
      )}
    </>
  );
}

import type { Principal } from "@quillmere/schema/procedures/principals.ts";
import { plural } from "@quillmere/schema/words.ts";
import { useId, useState } from "react";
import { useMessage } from "../composer/use-message.ts";
import { PrimaryButton, SecondaryButton } from "../controls/button.tsx";
import { TextArea, TextField } from "../controls/field.tsx";
import { CheckBox } from "../controls/tick.tsx";
import { Dialog } from "../dialogs/dialog.tsx";
import { PrincipalAvatar } from "../marks/principal-avatar.tsx";
import styles from "./forward-dialog.module.css";
import type { ForwardTarget } from "./inbox-model.ts";
import type { InboxWrites } from "./inbox-writes.ts";
import { type TellLate, useRefusal } from "./use-refusal.ts";

export interface ForwardDialogProps {
  target: ForwardTarget;
  principals: readonly Principal[];
  /** The reader, who is not offered. */
  meId: string | undefined;
  forward: InboxWrites["forward"];
  onClose: () => void;
  /** With the names of those who got it. */
  onSent: (names: string[]) => void;
  /** It was refused after the dialog was closed. */
  onLateRefusal: TellLate;
}

/** Sends an issue or a session to teammates, as an e-mail is forwarded. */
export function ForwardDialog(props: ForwardDialogProps) {
  const { target, principals, meId, forward, onClose, onSent, onLateRefusal } = props;
  const [search, setSearch] = useState("");
  const [chosen, setChosen] = useState<readonly string[]>([]);
  const draftKey = `forward:${target.kind === "item" ? target.entityId : target.sessionId}`;
  const { error, refuse, clear } = useRefusal(onLateRefusal);
  const message = useMessage(draftKey, { onRefused: refuse });
  const { text: note, setText: setNote, isSending } = message;
  const people = teammates(principals, meId);
  const send = () => {
    if (isSending || chosen.length === 0) return;
    clear();
    const recipients = people.filter(({ id }) => chosen.includes(id));
    const names = recipients.map(({ displayName }) => displayName || "Someone");
    void message.send(forward(target, chosen, note.trim() || undefined).then(() => onSent(names)));
  };
  const close = () => {
    // A note on its way stays until it has arrived.
    if (!isSending) setNote("");
    onClose();
  };
  return (
    <Dialog
      title={`Forward ${target.label}`}
      width={440}
      onClose={close}
      foot={
        <>
          <SecondaryButton onClick={close}>Cancel</SecondaryButton>
          <PrimaryButton disabled={isSending || chosen.length === 0} onClick={send}>
            {isSending ? "Sending…" : forwardWords(chosen.length)}
          </PrimaryButton>
        </>
      }
    >
      <p className={styles.detail}>It lands in their inbox, with your note.</p>
      <TextField
        label="Find a teammate"
        placeholder="Find a teammate"
        value={search}
        onValueChange={setSearch}
      />
      <People
        people={matching(people, search)}
        chosen={chosen}
        onToggle={(id) =>
          setChosen(chosen.includes(id) ? chosen.filter((one) => one !== id) : [...chosen, id])
        }
      />
      <TextArea
        label="Note"
        placeholder="Add a note (optional)"
        rows={3}
        maxLength={2000}
        readOnly={isSending}
        value={note}
        onValueChange={setNote}
      />
      {error && (
        <p role="alert" className={styles.error}>
          {error}
        </p>
      )}
    </Dialog>
  );
}

interface PeopleProps {
  people: readonly Principal[];
  chosen: readonly string[];
  onToggle: (id: string) => void;
}

function People({ people, chosen, onToggle }: PeopleProps) {
  const listId = useId();
  return (
    <ul aria-label="Teammates" className={styles.people}>
      {people.length === 0 && <li className={styles.nobody}>Nobody by that name.</li>}
      {people.map(({ id, kind, displayName }) => (
        <li key={id}>
          <label htmlFor={`${listId}-${id}`} className={styles.person}>
            <CheckBox
              id={`${listId}-${id}`}
              checked={chosen.includes(id)}
              onChange={() => onToggle(id)}
            />
            <PrincipalAvatar kind={kind} name={displayName} />
            {displayName || id.slice(0, 8)}
          </label>
        </li>
      ))}
    </ul>
  );
}

const forwardWords = (count: number) =>
  count > 1 ? `Forward to ${plural(count, "person", "people")}` : "Forward";

function teammates(principals: readonly Principal[], meId: string | undefined): Principal[] {
  const nameOf = ({ displayName, id }: Principal) => displayName || id;
  return principals
    .filter(({ id, kind }) => kind === "human" && id !== meId)
    .sort((one, other) => nameOf(one).localeCompare(nameOf(other)));
}

/** Who has no name is found by nothing. */
function matching(people: readonly Principal[], search: string): readonly Principal[] {
  const words = search.trim().toLowerCase();
  if (words === "") return people;
  return people.filter(({ displayName }) => displayName?.toLowerCase().includes(words));
}

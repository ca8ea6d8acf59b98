import type { ParkedGroup } from "@quillmere/schema/bridge/outbox.ts";
import { plural } from "@quillmere/schema/words.ts";
import { useState } from "react";
import { PrimaryButton, QuietButton, SecondaryButton } from "../controls/button.tsx";
import { outcomeOf } from "../errors/outcome.ts";
import { useFormInPlace } from "../keyboard/use-opener.ts";
import { SettingsRow, SettingsRows, SettingsSectionBlock } from "./settings-rows.tsx";

type Choice = "send" | "discard";

export interface ParkedWritesProps {
  /** By owner; undefined until they were read. */
  groups?: readonly ParkedGroup[];
  /** The signed-in person's name. */
  me?: string;
  /** Each rejects with the reason. */
  onSendAsMe: (owner: string) => Promise<unknown>;
  onDiscard: (owner: string) => Promise<unknown>;
}

/** Writes that wait here for somebody who is not signed in. */
export const ParkedWrites = ({ groups = [], ...row }: ParkedWritesProps) =>
  groups.length > 0 && (
    <SettingsSectionBlock
      title="Waiting for another account"
      detail="Saved on this Mac while someone else was signed in. They never hold up your own work."
    >
      <SettingsRows>
        {groups.map((group) => (
          <ParkedRow key={group.owner} group={group} {...row} />
        ))}
      </SettingsRows>
    </SettingsSectionBlock>
  );

interface ParkedRowProps extends Omit<ParkedWritesProps, "groups"> {
  group: ParkedGroup;
}

function ParkedRow({ group, me = "you", onSendAsMe, onDiscard }: ParkedRowProps) {
  const { owner, count } = group;
  const question = useFormInPlace();
  const [choice, setChoice] = useState<Choice>("send");
  const [isKept, setKept] = useState(false);
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<string>();
  const who = group.name ?? "another account";
  const items = count === 1 ? "it" : `all ${count}`;
  const questions = {
    send: `Send ${items} as ${me}? They will be saved under your name, not ${who}'s.`,
    discard: `Discard ${items}? ${who} will not get them.`,
  };
  const kept = `Kept for ${who}. They are sent when ${who} signs in here.`;
  const choices = "Keep them for that account, send them as you, or discard them.";
  const ask = (asked: Choice) => {
    setChoice(asked);
    question.open();
  };
  const carryOut = async () => {
    const act = choice === "send" ? onSendAsMe : onDiscard;
    setBusy(true);
    setError(undefined);
    const result = await outcomeOf(async () => {
      await act(owner);
      return { ok: true };
    }, "That did not work. Try again.");
    setBusy(false);
    question.close();
    if (!result.ok) setError(result.message);
  };
  return (
    <SettingsRow
      title={`${plural(count, "write is", "writes are")} waiting for ${who} to sign in on this Mac.`}
      detail={error ?? (question.isOpen ? questions[choice] : isKept ? kept : choices)}
    >
      {question.isOpen ? (
        <>
          <PrimaryButton disabled={isBusy} onClick={() => void carryOut()}>
            {choice === "send" ? "Send as me" : "Discard"}
          </PrimaryButton>
          {/* Not the button that else stands here, which would keep the focus. */}
          <SecondaryButton key="cancel" autoFocus disabled={isBusy} onClick={question.close}>
            Cancel
          </SecondaryButton>
        </>
      ) : (
        <>
          {!isKept && (
            <SecondaryButton onClick={() => setKept(true)}>Keep for {who}</SecondaryButton>
          )}
          <SecondaryButton
            ref={choice === "send" ? question.opener : undefined}
            onClick={() => ask("send")}
          >
            Send as me
          </SecondaryButton>
          <QuietButton
            ref={choice === "discard" ? question.opener : undefined}
            onClick={() => ask("discard")}
          >
            Discard
          </QuietButton>
        </>
      )}
    </SettingsRow>
  );
}

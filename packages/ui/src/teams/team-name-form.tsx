import { PrimaryButton } from "../controls/button.tsx";
import { TextField } from "../controls/field.tsx";
import { useTextForm } from "../forms/use-text-form.ts";
import styles from "./team-block.module.css";

const LONGEST_NAME = 80;

export interface TeamNameFormProps {
  busy: string | undefined;
  /** Why a name may confuse people; it is allowed all the same. */
  warningFor: (name: string) => string | null;
  /** Answers whether the team was made. */
  onCreate: (name: string) => Promise<boolean>;
}

/** Makes a Local team. */
export function TeamNameForm({ busy, warningFor, onCreate }: TeamNameFormProps) {
  const { text, setText, error, isOff, submit } = useTextForm({
    draftKey: "local-team:new",
    isBusy: busy !== undefined,
    send: onCreate,
  });
  const warning = warningFor(text);
  return (
    <>
      <form className={styles.line} onSubmit={submit}>
        <TextField
          className={styles.field}
          label="Team name"
          placeholder="Team name"
          maxLength={LONGEST_NAME}
          value={text}
          error={error}
          onValueChange={setText}
        />
        <PrimaryButton type="submit" disabled={isOff}>
          {busy === "create" ? "Making the team" : "Make team"}
        </PrimaryButton>
      </form>
      {warning && (
        <p role="status" className={styles.quiet}>
          {warning}
        </p>
      )}
    </>
  );
}

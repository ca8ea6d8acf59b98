import { type FormEvent, useState } from "react";
import { PrimaryButton } from "../controls/button.tsx";
import { TextField } from "../controls/field.tsx";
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
  const [name, setName] = useState("");
  const isOff = busy !== undefined || name.trim() === "";
  const warning = warningFor(name);
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    if (!isOff && (await onCreate(name))) setName("");
  };
  return (
    <>
      <form className={styles.line} onSubmit={submit}>
        <TextField
          className={styles.field}
          label="Team name"
          placeholder="Team name"
          maxLength={LONGEST_NAME}
          value={name}
          onValueChange={setName}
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

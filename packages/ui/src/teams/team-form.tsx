import type { Principal } from "@quillmere/schema/procedures/principals.ts";
import { useId } from "react";
import { TextField } from "../controls/field.tsx";
import { CheckBox } from "../controls/tick.tsx";
import styles from "../forms/form.module.css";
import { FormFrame } from "../forms/form-frame.tsx";
import { useForm } from "../forms/use-form.ts";
import { PrincipalAvatar } from "../marks/principal-avatar.tsx";
import { peopleToChoose, shortName } from "../people/people.ts";

export interface TeamFormProps {
  principals: readonly Principal[];
  initialName?: string;
  initialMembers?: string[];
  submitLabel?: string;
  /** The place of what is half filled in. */
  draftKey?: string;
  /** Answers why it was refused; all that was typed stays then. */
  onCreate: (name: string, memberIds: string[]) => Promise<string | null>;
  onCancel: () => void;
}

/** Makes a team. What was filled in outlives the page. */
export function TeamForm(props: TeamFormProps) {
  const { principals, onCreate, onCancel } = props;
  const { initialName = "", initialMembers = [], submitLabel = "Create team" } = props;
  const listId = useId();
  const people = peopleToChoose(principals);
  // A form that was begun in another workspace may name people who are not in this one.
  const isHere = (id: string) => people.some((person) => person.id === id);
  const form = useForm({
    draftKey: props.draftKey ?? "team:new",
    initial: { name: initialName, members: initialMembers },
    send: async ({ name, members }) =>
      name.trim() ? onCreate(name.trim(), members.filter(isHere)) : "A team needs a name.",
  });
  const { change } = form;
  const { name, members } = form.filled;
  const tick = (id: string, isMember: boolean) =>
    change({ members: isMember ? [...members, id] : members.filter((one) => one !== id) });
  return (
    <FormFrame form={form} submitLabel={submitLabel} onCancel={onCancel}>
      <div className={styles.field}>
        <span>Name</span>
        <TextField
          autoFocus
          label="Name"
          placeholder="Platform"
          maxLength={60}
          value={name}
          onValueChange={(value) => change({ name: value })}
        />
      </div>
      <fieldset className={styles.field}>
        <legend>Members</legend>
        <div className={styles.people}>
          {people.map((person) => (
            <label key={person.id} htmlFor={`${listId}-${person.id}`}>
              <CheckBox
                id={`${listId}-${person.id}`}
                checked={members.includes(person.id)}
                onChange={(checked) => tick(person.id, checked)}
              />
              <PrincipalAvatar kind={person.kind} name={person.displayName} />
              {shortName(person)}
            </label>
          ))}
        </div>
      </fieldset>
    </FormFrame>
  );
}

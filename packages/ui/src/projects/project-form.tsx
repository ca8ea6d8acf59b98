import type { Principal } from "@quillmere/schema/procedures/principals.ts";
import { X } from "lucide-react";
import { TextArea, TextField } from "../controls/field.tsx";
import { IconButton } from "../controls/icon-button.tsx";
import { Select } from "../controls/select.tsx";
import styles from "../forms/form.module.css";
import { FormFrame } from "../forms/form-frame.tsx";
import { useForm } from "../forms/use-form.ts";
import { projectColor } from "../marks/projects.ts";
import { choiceLabel, peopleToChoose, shortName } from "../people/people.ts";

const HUES = [25, 65, 105, 155, 195, 230, 265, 305, 340];
const NOBODY = "";

export interface ProjectSubmission {
  name: string;
  description: string;
  hue: number | null;
  leadPrincipalIds: string[];
}

export interface ProjectFormProps {
  /** The place of a half-filled form. */
  draftKey: string;
  initial?: ProjectSubmission;
  principals: readonly Principal[];
  submitLabel: string;
  /** Answers why it was refused; all that was typed stays then. */
  onSubmit: (project: ProjectSubmission) => Promise<string | null>;
  onCancel: () => void;
}

const EMPTY: ProjectSubmission = { name: "", description: "", hue: null, leadPrincipalIds: [] };

/** Makes and edits a project. */
export function ProjectForm(props: ProjectFormProps) {
  const { draftKey, initial = EMPTY, principals, submitLabel, onSubmit, onCancel } = props;
  const known = new Map(principals.map((principal) => [principal.id, principal]));
  // A form that was begun in another workspace may name people who are not in this one.
  const leadsHere = ({ leadPrincipalIds }: ProjectSubmission) =>
    leadPrincipalIds.filter((id) => known.has(id) || initial.leadPrincipalIds.includes(id));
  const form = useForm({
    draftKey,
    initial,
    send: async (project) => {
      const name = project.name.trim();
      if (!name) return "A project needs a name.";
      return onSubmit({ ...project, name, leadPrincipalIds: leadsHere(project) });
    },
  });
  const { change } = form;
  const { name, description, hue } = form.filled;
  const leads = leadsHere(form.filled);
  const others = peopleToChoose(principals).filter(({ id }) => !leads.includes(id));
  return (
    <FormFrame form={form} submitLabel={submitLabel} onCancel={onCancel}>
      <div className={styles.field}>
        <span>Name</span>
        <TextField
          autoFocus
          label="Project name"
          placeholder="Web app"
          maxLength={80}
          value={name}
          onValueChange={(value) => change({ name: value })}
        />
      </div>
      <fieldset className={styles.field}>
        <legend>Colour</legend>
        <div className={styles.hues}>
          {HUES.map((choice) => (
            <input
              key={choice}
              type="radio"
              name="hue"
              aria-label={`Hue ${choice}`}
              style={{ background: projectColor(choice) }}
              checked={hue === choice}
              onChange={() => change({ hue: choice })}
            />
          ))}
        </div>
      </fieldset>
      <div className={styles.field}>
        <span>Leads</span>
        {leads.length > 0 && (
          <ul aria-label="Project leads" className={styles.chips}>
            {leads.map((id) => {
              const lead = known.get(id) ?? { id, displayName: null };
              return (
                <li key={id}>
                  {"kind" in lead ? choiceLabel(lead) : shortName(lead)}
                  <IconButton
                    size="small"
                    label={`Remove ${shortName(lead)} as a lead`}
                    onClick={() => change({ leadPrincipalIds: leads.filter((one) => one !== id) })}
                  >
                    <X size={12} />
                  </IconButton>
                </li>
              );
            })}
          </ul>
        )}
        <Select
          label="Add a project lead"
          value={NOBODY}
          disabled={others.length === 0}
          options={[
            { value: NOBODY, label: leads.length > 0 ? "Add another lead" : "Add a lead" },
            ...others.map((other) => ({ value: other.id, label: choiceLabel(other) })),
          ]}
          onValueChange={(id) => id && change({ leadPrincipalIds: [...leads, id] })}
        />
      </div>
      <div className={styles.field}>
        <span>What it is for</span>
        <TextArea
          label="Project description"
          placeholder="Markdown works here."
          rows={3}
          maxLength={20_000}
          value={description}
          onValueChange={(value) => change({ description: value })}
        />
      </div>
    </FormFrame>
  );
}

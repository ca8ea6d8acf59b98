import styles from "./avatar-stack.module.css";
import { PersonCircle, type PersonSize } from "./person-circle.tsx";

export interface StackedPerson {
  id: string;
  name: string | null | undefined;
  /** What to say of them on hover, in place of the name. */
  title?: string;
}

export interface AvatarStackProps {
  /** Says what brings these people together. */
  label: string;
  people: readonly StackedPerson[];
  size?: PersonSize;
}

/** A few people in little room. */
export function AvatarStack({ label, people, size = "md" }: AvatarStackProps) {
  return (
    <ul aria-label={label} className={styles.stack} data-size={size}>
      {people.map(({ id, name, title }) => (
        <li key={id} title={title ?? name ?? undefined}>
          <PersonCircle name={name} size={size} titled={false} />
        </li>
      ))}
    </ul>
  );
}

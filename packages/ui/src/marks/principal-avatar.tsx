import { AgentAvatar, type AvatarSize } from "./agent.tsx";
import { PersonCard } from "./person-card.tsx";
import { PersonCircle } from "./person-circle.tsx";

export interface PrincipalAvatarProps {
  kind: string;
  name: string | null | undefined;
  /** Given, a person's card opens on hover. */
  principalId?: string | null;
  /** The avatar is itself a link to the person. */
  standalone?: boolean;
  size?: AvatarSize;
  /** An agent's mark without its colour. */
  muted?: boolean;
  className?: string;
}

/** Anybody who does something: a person or an agent. */
export function PrincipalAvatar(props: PrincipalAvatarProps) {
  const { kind, name, principalId, standalone, size, muted, className } = props;
  if (kind === "agent")
    return <AgentAvatar agent={name} size={size} muted={muted} className={className} />;
  if (!principalId) return <PersonCircle name={name} size={size} className={className} />;
  return (
    <PersonCard
      principalId={principalId}
      name={name}
      standalone={standalone}
      avatar={<PersonCircle name={name} size="default" titled={false} />}
    >
      <PersonCircle name={name} size={size} titled={false} className={className} />
    </PersonCard>
  );
}

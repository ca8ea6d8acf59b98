import { Bot } from "lucide-react";
import styles from "./agent.module.css";
import { type AgentIdentity, agentIdentity } from "./agents.ts";
import { BrandIcon } from "./brand-icon.tsx";
import { ThemedMark } from "./themed-mark.tsx";

/** 20, 24, 28 or 44 px: "md" in a header. */
export type AvatarSize = "sm" | "md" | "default" | "lg";

const GLYPH_SIZE: Record<AvatarSize, number> = { sm: 12, md: 14, default: 16, lg: 24 };

export interface AgentGlyphProps {
  /** The agent stamp of a session. */
  agent: string | null | undefined;
  /** In px. */
  size?: number;
  /** In the faintest ink instead of its colour. */
  muted?: boolean;
  className?: string;
}

/** An agent's mark alone, in its colour. */
export function AgentGlyph({ agent, size = 14, muted, className }: AgentGlyphProps) {
  const { name, icon, color } = agentIdentity(agent);
  return (
    <span
      className={`${styles.glyph} ${className ?? ""}`}
      style={{ color: muted ? undefined : color, width: size, height: size }}
      data-agent={name}
      data-muted={muted || undefined}
    >
      <AgentIcon icon={icon} size={size} />
    </span>
  );
}

function AgentIcon({ icon, size }: Pick<AgentIdentity, "icon"> & { size: number }) {
  if (!icon) return <Bot />;
  if (icon === "wendrel") return <span className={styles.wendrel} />;
  return icon === "quillmere" ? <ThemedMark size={size} /> : <BrandIcon name={icon} />;
}

export interface AgentAvatarProps extends Omit<AgentGlyphProps, "size"> {
  size?: AvatarSize;
}

/** An agent is a rounded square, never a circle. */
export function AgentAvatar({ agent, size = "sm", muted, className }: AgentAvatarProps) {
  return (
    <span
      className={`${styles.box} ${className ?? ""}`}
      data-size={size}
      title={agentIdentity(agent).name}
    >
      <AgentGlyph agent={agent} size={GLYPH_SIZE[size]} muted={muted} />
    </span>
  );
}

export interface AgentBadgeProps {
  agent: string | null | undefined;
  markOnly?: boolean;
  /** The speaker of a message. */
  strong?: boolean;
  muted?: boolean;
}

/** An agent in a line of text. */
export function AgentBadge({ agent, markOnly, strong, muted }: AgentBadgeProps) {
  const { name } = agentIdentity(agent);
  return (
    <span className={styles.badge} data-strong={strong || undefined} title={name}>
      <AgentAvatar agent={agent} muted={muted} />
      {!markOnly && <span className={styles.name}>{name}</span>}
    </span>
  );
}

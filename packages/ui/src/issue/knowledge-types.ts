/**
 * Maps a type of knowledge to its label and colour. An unlisted type is shown under its own name
 * in a shared fallback hue, so nothing fails on it.
 */
interface KnowledgeType {
  label: string;
  /** In degrees. */
  hue: number;
}

const TYPES = new Map<string, KnowledgeType>([
  ["Decision", { label: "Decision", hue: 260 }],
  ["Process", { label: "Process", hue: 155 }],
  ["Commitment", { label: "Commitment", hue: 75 }],
  ["OwnershipClaim", { label: "Ownership", hue: 200 }],
]);
const OTHER_HUE = 265;

export const knowledgeLabel = (type: string): string => TYPES.get(type)?.label ?? type;

export const knowledgeColor = (type: string): string =>
  `oklch(0.72 0.14 ${TYPES.get(type)?.hue ?? OTHER_HUE})`;

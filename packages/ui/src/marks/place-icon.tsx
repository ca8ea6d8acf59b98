import type { PLACES, RouteKind } from "@quillmere/schema/places.ts";
import {
  Activity,
  BookMarked,
  Bookmark,
  BookOpen,
  Bot,
  Circle,
  CircleDot,
  CircleX,
  Cloud,
  Ellipsis,
  File,
  FileText,
  FolderKanban,
  GitCommitHorizontal,
  GitCompareArrows,
  House,
  Inbox,
  Laptop,
  Lightbulb,
  List,
  type LucideIcon,
  MessageCircleQuestionMark,
  MessageSquareMore,
  Plus,
  Rows3,
  Settings,
  ShieldAlert,
  Signpost,
  SquareDot,
  UserRound,
  Users,
} from "lucide-react";
import { AgentGlyph } from "./agent.tsx";

/** The glyphs that the table of places names. */
type PlaceGlyph = (typeof PLACES)[RouteKind]["icon"];

/** One line glyph for each place of the window, and for the states that stand beside them. */
export const PLACE_ICONS = {
  home: House,
  agents: Bot,
  views: Bookmark,
  view: Bookmark,
  issues: List,
  issue: Circle,
  inbox: Inbox,
  sessions: Rows3,
  session: SquareDot,
  knowledge: Lightbulb,
  wendrel: CircleDot,
  settings: Settings,
  live: Activity,
  ask: MessageCircleQuestionMark,
  memory: BookMarked,
  decisions: Signpost,
  people: Users,
  person: UserRound,
  projects: FolderKanban,
  project: FolderKanban,
  teams: Users,
  team: Users,
  doc: FileText,
  new: Plus,
  page: File,
  commit: GitCommitHorizontal,
  more: Ellipsis,
  machine: Laptop,
  cloud: Cloud,
  permission: ShieldAlert,
  question: MessageSquareMore,
  failed: CircleX,
  collision: GitCompareArrows,
  docs: BookOpen,
} as const satisfies Record<PlaceGlyph, LucideIcon> & Record<string, LucideIcon>;

export type PlaceKind = keyof typeof PLACE_ICONS;

export interface PlaceIconProps {
  kind: PlaceKind;
  /** A session's tab shows the mark of its agent. */
  agent?: string | null;
  className?: string;
}

export function PlaceIcon({ kind, agent, className }: PlaceIconProps) {
  if (kind === "session" && agent) return <AgentGlyph agent={agent} className={className} />;
  const Icon = PLACE_ICONS[kind];
  return <Icon size={14} className={className} />;
}

import type { ToolCategory } from "@quillmere/changes/tool-category.ts";
import {
  FilePen,
  FileSearch,
  Globe,
  ListChecks,
  type LucideIcon,
  MessageCircleQuestionMark,
  Search,
  SquareTerminal,
  Users,
  Wrench,
} from "lucide-react";

export const STEP_ICON: Record<ToolCategory, LucideIcon> = {
  edit: FilePen,
  command: SquareTerminal,
  read: FileSearch,
  search: Search,
  web: Globe,
  delegate: Users,
  plan: ListChecks,
  question: MessageCircleQuestionMark,
  other: Wrench,
};

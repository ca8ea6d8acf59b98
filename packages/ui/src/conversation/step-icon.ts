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
import type { StepCategory } from "../session/step-line.ts";

export const STEP_ICON: Record<StepCategory, LucideIcon> = {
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

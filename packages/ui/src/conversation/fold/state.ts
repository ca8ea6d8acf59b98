import { GrowingMap } from "./growing-map.ts";
import type { ConversationItem, Receipt } from "./item.ts";
import type { ConversationRun } from "./run.ts";
import type { ToolResultBlock } from "./tool-call.ts";

/** Where a call lives. `step` is -1 when the call became a plan or a question of its own. */
export interface StepPlace {
  item: number;
  step: number;
}

/** What is known of a session after some of its inputs. Never changed: a batch makes a new one. */
export interface ConversationState {
  items: readonly ConversationItem[];
  /** The ids of all inputs applied. */
  seen: GrowingMap<true>;
  /** By tool-use id. Places stay valid, for items never move. */
  stepIndex: GrowingMap<StepPlace>;
  /** Places of the messages, by the ids that receipts name. */
  messageIndex: GrowingMap<number>;
  /** Places of questions and of permissions, by the ids of their requests. */
  questionIndex: GrowingMap<number>;
  permissionIndex: GrowingMap<number>;
  /** The place of the latest plan. */
  plan?: number;
  /** Places of the questions and permissions that nobody has answered. */
  open: readonly number[];
  /** Results that came before their calls. */
  orphanResults: ReadonlyMap<string, ToolResultBlock>;
  run: ConversationRun;
  sessionEnded?: { at: string; reason: string | null };
  /** The latest moment at which the agent was seen at work: an earlier ending is over. */
  aliveAt: string;
  /** By message id. */
  receipts: ReadonlyMap<string, Receipt>;
  agent?: string;
  /** The folder that the session runs in: paths are shown relative to it. */
  root?: string;
  /** Other checkouts of its repository that it worked in. */
  otherFolders: readonly string[];
}

export function emptyConversation(
  agent?: string,
  root?: string,
  otherFolders: readonly string[] = [],
): ConversationState {
  return {
    items: [],
    seen: GrowingMap.empty(),
    stepIndex: GrowingMap.empty(),
    messageIndex: GrowingMap.empty(),
    questionIndex: GrowingMap.empty(),
    permissionIndex: GrowingMap.empty(),
    open: [],
    orphanResults: new Map(),
    run: { phase: "none" },
    aliveAt: "",
    receipts: new Map(),
    agent,
    root,
    otherFolders,
  };
}

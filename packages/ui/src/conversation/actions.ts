import { createContext, useContext } from "react";
import type { EditAnchors } from "../diff/call-changes.ts";
import type { AnswerPermission } from "./answers.ts";
import type { PermissionItem } from "./item.ts";

/** What a screen that draws one row for each event lets its tool calls do. */
export interface ConversationActions {
  /** Whether the session lives. */
  live?: boolean;
  /** By the ids of their requests. */
  permissions?: ReadonlyMap<string, PermissionItem>;
  nameOf?: (principalId: string) => string | undefined;
  answerQuestion?: (text: string) => Promise<unknown>;
  answerPermission?: AnswerPermission;
}

export const ConversationActionsContext = createContext<ConversationActions>({});

export const useConversationActions = () => useContext(ConversationActionsContext);

/** Edits with the line numbers of the real files, where a screen has them. */
export const EditAnchorsContext = createContext<EditAnchors | undefined>(undefined);

export const useEditAnchors = () => useContext(EditAnchorsContext);

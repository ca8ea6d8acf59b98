import { createContext, useContext } from "react";
import type { EditAnchors } from "../../diff/call-changes.ts";
import type { PermissionItem } from "../fold/item.ts";
import type { AnswerPermission } from "./answers.ts";

/**
 * What a screen that draws one row for each event lets its tool calls do. The app's own session page
 * draws cards instead, and provides none of this.
 */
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

/** Edits with the line numbers of the real files, for screens that have them. The app's have not. */
export const EditAnchorsContext = createContext<EditAnchors | undefined>(undefined);

export const useEditAnchors = () => useContext(EditAnchorsContext);

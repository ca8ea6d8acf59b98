import { stripMarkdown } from "@quillmere/schema/plain-text.ts";
import { oneLine } from "@quillmere/schema/words.ts";
import { useState } from "react";
import { Spoken } from "../../controls/spoken.tsx";
import type { ConversationItem, MessageItem, PermissionItem, QuestionItem } from "../fold/item.ts";
import { spokenAsk } from "../rows/folded-detail.ts";
import { askTitle } from "../rows/permission-card.tsx";

/** Characters: the whole of a long answer is read in the thread. */
const SPOKEN = 400;

/** Says what an agent answers and asks, to those who do not see the thread grow. */
export function NewestWords({ items }: { items: readonly ConversationItem[] }) {
  const newest = items.findLast(isSpoken);
  const [firstId] = useState(newest?.id);
  const isNews = newest && newest.id !== firstId;
  return <Spoken role="status">{isNews && oneLine(wordsOf(newest), SPOKEN)}</Spoken>;
}

type SpokenItem = MessageItem | PermissionItem | QuestionItem;

function isSpoken(item: ConversationItem): item is SpokenItem {
  if (item.kind === "message") return item.role === "assistant";
  return item.kind === "permission" || item.kind === "question";
}

function wordsOf(item: SpokenItem): string {
  if (item.kind === "message") return stripMarkdown(item.text);
  if (item.state !== "open") return "";
  if (item.kind === "permission") return spokenAsk(askTitle(item), item.detail);
  return item.mode === "plan"
    ? "The agent has a plan for you to approve."
    : item.questions.map(({ question }) => stripMarkdown(question)).join(" ");
}

import type { IssuesPayload } from "@quillmere/schema/procedures/issues.ts";
import { Layers, TriangleAlert, Unlink } from "lucide-react";
import type { ReactNode } from "react";
import { SecondaryButton } from "../controls/button.tsx";
import { UiLink } from "../links/link.tsx";
import { type EmptyList, emptyWords } from "./empty-words.ts";
import styles from "./honest-state.module.css";

const MAX_SAMPLE = 3;

export interface HonestStateProps extends Omit<EmptyList, "truncated"> {
  payload: IssuesPayload;
  isEmpty: boolean;
  onClearFilters: () => void;
}

/** What is true of the list where it would look wrong, and why it is empty. */
export function HonestState({ payload, isEmpty, onClearFilters, ...list }: HonestStateProps) {
  const { identity, unresolved, truncated } = payload;
  const [stranger] = list.view === "assigned" && isEmpty ? identity.unmerged : [];
  const words = isEmpty ? emptyWords({ ...list, truncated }) : undefined;
  return (
    <>
      {stranger && (
        <Notice tone="warn" icon={<Unlink />}>
          Nothing is assigned to your Quillmere identity. <b>{stranger.assigned}</b>{" "}
          {stranger.assigned === 1 ? "issue is" : "issues are"} assigned to{" "}
          <b>{stranger.name ?? "another identity"}</b>, an identity carrying your name that has not
          been linked to this account yet — your issues come from the tracker, your sessions come
          from sign-in, and nothing has merged the two.
        </Notice>
      )}
      {unresolved.count > 0 && (
        <Notice tone="warn" icon={<TriangleAlert />}>
          <b>{unresolved.count}</b> tracker {unresolved.count === 1 ? "ref is" : "refs are"} in the
          graph with no synced metadata — {unresolved.sample.slice(0, MAX_SAMPLE).join(", ")}
          {unresolved.count > MAX_SAMPLE && " and more"}. They are not in this list because a ref
          without a title is a mention, not an issue. Sync has not resolved them.{" "}
          <UiLink href="/settings">Check the connection</UiLink>
        </Notice>
      )}
      {truncated && (
        <Notice tone="info" icon={<Layers />}>
          Showing the <b>{list.total}</b> most recently active issues. Older ones are not listed
          here.
        </Notice>
      )}
      {words && (
        <div className={styles.empty}>
          <p className={styles.title}>{words.title}</p>
          <p>{words.body}</p>
          {list.filtered && list.total > 0 && list.query.trim() === "" && (
            <SecondaryButton onClick={onClearFilters}>Clear filters</SecondaryButton>
          )}
        </div>
      )}
    </>
  );
}

interface NoticeProps {
  tone: "warn" | "info";
  icon: ReactNode;
  children: ReactNode;
}

function Notice({ tone, icon, children }: NoticeProps) {
  return (
    <div role="status" className={styles.notice} data-tone={tone}>
      {icon}
      <p>{children}</p>
    </div>
  );
}

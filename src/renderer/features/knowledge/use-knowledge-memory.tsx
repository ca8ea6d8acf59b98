import type { Contract, PathAnswer } from "@quillmere/schema/procedures/contract.ts";
import type { MemoryReviewRow } from "@quillmere/schema/procedures/memory.ts";
import { useKnowledge } from "@quillmere/ui/knowledge/knowledge-host.tsx";
import { MemoryReview } from "@quillmere/ui/knowledge/memory/memory-review.tsx";
import type { MemoryReviewActions } from "@quillmere/ui/knowledge/memory/memory-row.tsx";
import type { Pace } from "@quillmere/ui/live/pace.ts";
import { type LiveData, useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import { useCallback, useMemo } from "react";
import type { DesktopApi } from "../../lib/procedures.ts";
import { useApi, useShell } from "../../shell/shell-context.ts";
import { useReadAfter } from "./use-read-after.ts";

/** While sessions are read their count grows by itself. */
const READING_MS = 20_000;

const readingPace: Pace<PathAnswer<Contract, "memory.settings">> = ({ value }) =>
  value?.progress.some(({ waitingSessions }) => waitingSessions > 0) ? READING_MS : undefined;

/** The workspace's memory. Its reads are slow, and nothing else of the screen waits for them. */
export function useKnowledgeMemory() {
  const api = useApi();
  const isLocal = useShell().backend === "local";
  const settings = useScreenData(() => api.query("memory.settings"), "memory.settings", {
    pace: readingPace,
  });
  const readReview = isLocal ? () => api.query("memory.review") : undefined;
  const review = useScreenData(readReview, "memory.review");
  const { reload: reloadSettings } = settings;
  const { reload: reloadReview } = review;
  // Each session that was read may have left notes.
  useReadAfter(settings.data && JSON.stringify(settings.data.progress), reloadReview);
  const reload = useCallback(async () => {
    await Promise.all([reloadSettings(), ...(isLocal ? [reloadReview()] : [])]);
  }, [reloadSettings, reloadReview, isLocal]);
  return { memory: settings, memoryReview: isLocal && <Review of={review} />, reload };
}

function Review({ of }: { of: LiveData<PathAnswer<Contract, "memory.review">> }) {
  const api = useApi();
  const { refresh } = useKnowledge().host;
  const actions = useMemo(() => reviewActions(api), [api]);
  return (
    <MemoryReview
      {...of.data}
      failed={of.failure !== undefined}
      actions={actions}
      onChanged={refresh}
    />
  );
}

function reviewActions(api: DesktopApi): MemoryReviewActions {
  const isRemembered = ({ kind }: MemoryReviewRow) => kind === "remembered";
  const invoke = async (name: string, input: object) => {
    const answer = await api.mutate("tools.invoke", { name, input });
    if (!answer.ok) throw new Error(answer.error.message);
  };
  return {
    moment: ({ id, kind }) => api.query("memory.moment", { id, kind }),
    markShareable: ({ id, kind }, shareable) =>
      api.mutate("memory.markShareable", { id, kind, shareable }),
    forget: async (memory) => {
      if (!isRemembered(memory)) throw new Error("A derived memory goes when what it cites does.");
      await invoke("forget", { eventId: memory.id });
    },
    edit: async (memory, statement) => {
      if (!isRemembered(memory)) {
        throw new Error("A derived memory is not edited. Remember the correction instead.");
      }
      const { id: supersedes, type } = memory;
      await invoke("remember", { statement, supersedes, ...(type && { type }) });
    },
  };
}

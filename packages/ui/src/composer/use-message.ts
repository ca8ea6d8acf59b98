import { withoutSent } from "./drafts.ts";
import { useDraft } from "./use-draft.ts";
import { useSending } from "./use-sending.ts";

interface MessageEnds {
  onSent?: () => void;
  /** May answer true once the field is gone: somebody was told elsewhere. */
  onRefused: (failure: unknown) => unknown;
}

/** A draft that leaves its field once it was sent. What was typed since stays. */
export function useMessage(place: string, { onSent, onRefused }: MessageEnds) {
  const [text, setText] = useDraft(place);
  const sending = useSending(place, {
    onSent: (sent) => {
      setText((now) => withoutSent(now, sent.text));
      onSent?.();
    },
    onRefused,
  });
  const send = (answer: Promise<unknown>) => sending.send({ text }, answer);
  return { text, setText, isSending: sending.isSending, send };
}

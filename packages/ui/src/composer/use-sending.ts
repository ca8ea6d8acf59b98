import { useEffect, useEffectEvent, useState } from "react";
import { useIsShown } from "../screen/use-is-shown.ts";
import type { ComposerAttachment } from "./use-attachments.ts";

interface Sent {
  text: string;
  attachments?: readonly ComposerAttachment[];
}

interface Underway {
  sent: Sent;
  answer: Promise<unknown>;
  /** The field that waits for it: the latest one of the place. */
  field?: object;
}

/** By the place of their draft: messages on their way, and refused ones until somebody is there to hear. */
const underway = new Map<string, Underway>();

interface SendingEnds {
  onSent: (sent: Sent, answer: unknown) => void;
  onRefused: (failure: unknown) => void;
}

/**
 * Sends from the place of a draft. Who leaves it while a message is on its way and comes back finds it
 * being sent, and sends none twice: the latest field hears how it ended.
 */
export function useSending(place: string | undefined, { onSent, onRefused }: SendingEnds) {
  const [isSending, setSending] = useState(false);
  const isShown = useIsShown();

  const follow = async (message: Underway) => {
    const field = {};
    message.field = field;
    setSending(true);
    let isHeard = true;
    try {
      const answer = await message.answer;
      if (message.field === field) onSent(message.sent, answer);
    } catch (failure) {
      if (message.field === field) onRefused(failure);
      isHeard = isShown.current;
    } finally {
      setSending(false);
    }
    if (place && isHeard && underway.get(place) === message) underway.delete(place);
  };

  const followLast = useEffectEvent((from: string | undefined) => {
    const message = from === undefined ? undefined : underway.get(from);
    if (message) void follow(message);
  });
  useEffect(() => followLast(place), [place]);

  const send = async (sent: Sent, answer: Promise<unknown>) => {
    const message = { sent, answer };
    if (place) underway.set(place, message);
    await follow(message);
  };
  return { isSending, send };
}

import { useEffect, useEffectEvent, useState } from "react";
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

/** Messages on their way, by the place of their draft. */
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

  const follow = async (message: Underway) => {
    const field = {};
    message.field = field;
    setSending(true);
    try {
      const answer = await message.answer;
      if (message.field === field) onSent(message.sent, answer);
    } catch (failure) {
      if (message.field === field) onRefused(failure);
    } finally {
      setSending(false);
    }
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
    if (place && underway.get(place) === message) underway.delete(place);
  };
  return { isSending, send };
}

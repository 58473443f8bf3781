import type { SentMeanwhile } from "../../../shared/RunOrigin.ts";
import { channelWithId, useIMChannelStore } from "./channelStore.ts";
import type { IMSession } from "./IMChannel.ts";

/**
 * How many characters are kept of what tasks and other conversations have sent to a chat, the newest first. The user's
 * own chat has more room, because the reports of his tasks arrive there.
 */
const LONGEST_NOTES = { others: 2000, users: 20_000 };

/** What tasks and other conversations have sent to this chat. Older versions stored all of it as one text. */
export function sentMeanwhileIn({ sentMeanwhile = [], lastActiveAt }: IMSession): SentMeanwhile[] {
  return typeof sentMeanwhile === "string" ? [{ text: sentMeanwhile, at: lastActiveAt }] : sentMeanwhile;
}

/**
 * Remembers a message that a task or another conversation has sent to this chat. If somebody there answers "yes", the
 * agent must know what he means.
 */
export function noteSent(key: string, message: SentMeanwhile): void {
  change(key, (earlier, { channelId, userId }) => {
    const isUsers = channelWithId(channelId)?.ownerId === userId;
    let room = LONGEST_NOTES[isUsers ? "users" : "others"];
    const kept = [message, ...earlier.toReversed()].flatMap((one) => {
      if (room <= 0) return [];
      const text = one.text.length > room ? `…${one.text.slice(-room).toWellFormed()}` : one.text;
      room -= one.text.length;
      return { ...one, text };
    });
    return kept.toReversed();
  });
}

/**
 * Notes that the agent has answered in this chat since the earlier messages were sent to it. If somebody then writes
 * "send it", he most likely means that answer, and not one of those messages.
 */
export function noteAnswer(key: string): void {
  change(key, (sent) => sent.map((one) => ({ ...one, isBeforeAnswer: true })));
}

/** Forgets the sent messages that a run has now been told about. */
export function forgetSent(key: string, taken: readonly SentMeanwhile[]): void {
  const newest = taken.at(-1)?.at ?? 0;
  change(key, (sent) => sent.filter(({ at }) => at > newest));
}

function change(key: string, next: (sent: SentMeanwhile[], session: IMSession) => SentMeanwhile[]): void {
  const { sessions, upsertSession } = useIMChannelStore.getState();
  const session = sessions[key];
  if (!session) return;
  const earlier = sentMeanwhileIn(session);
  const sentMeanwhile = next(earlier, session);
  if (earlier.length + sentMeanwhile.length > 0) upsertSession(key, { ...session, sentMeanwhile });
}

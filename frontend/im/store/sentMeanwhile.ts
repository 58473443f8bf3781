import type { SentMeanwhile } from "../../../shared/RunOrigin.ts";
import { channelWithId, useIMChannelStore } from "./channelStore.ts";
import type { IMSession } from "./IMChannel.ts";

/** Of what was sent to a chat the newest is kept, up to this length. The user's own gets the reports of his tasks. */
const LONGEST_NOTES = { others: 2000, users: 20_000 };

/** Older versions kept one text. */
export function sentMeanwhileIn({ sentMeanwhile = [], lastActiveAt }: IMSession): SentMeanwhile[] {
  return typeof sentMeanwhile === "string" ? [{ text: sentMeanwhile, at: lastActiveAt }] : sentMeanwhile;
}

/** For the chat's conversation: when somebody there answers "yes", the agent must know to what. */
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

/** The chat has read an answer of its own: "send it" most likely means that, and no older notice. */
export function noteAnswer(key: string): void {
  change(key, (sent) => sent.map((one) => ({ ...one, isBeforeAnswer: true })));
}

/** A turn has taken these in. */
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

import type { SentMeanwhile } from "../../../shared/RunOrigin.ts";
import { useIMChannelStore } from "./channelStore.ts";
import type { IMSession } from "./IMChannel.ts";

/** Of what was sent to a chat only the newest is kept, up to this length. */
const LONGEST_NOTES = 2000;

/** Older versions kept one text. */
export function sentMeanwhileIn({ sentMeanwhile = [], lastActiveAt }: IMSession): SentMeanwhile[] {
  return typeof sentMeanwhile === "string" ? [{ text: sentMeanwhile, at: lastActiveAt }] : sentMeanwhile;
}

/** For the chat's conversation: when somebody there answers "yes", the agent must know to what. */
export function noteSent(key: string, message: SentMeanwhile): void {
  change(key, (earlier) => {
    const text = message.text.slice(-LONGEST_NOTES).toWellFormed();
    const sent = [...earlier, { ...message, text }];
    while (sent.reduce((length, one) => length + one.text.length, 0) > LONGEST_NOTES) sent.shift();
    return sent;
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

function change(key: string, next: (sent: SentMeanwhile[]) => SentMeanwhile[]): void {
  const { sessions, upsertSession } = useIMChannelStore.getState();
  const session = sessions[key];
  if (!session) return;
  const earlier = sentMeanwhileIn(session);
  const sentMeanwhile = next(earlier);
  if (earlier.length + sentMeanwhile.length > 0) upsertSession(key, { ...session, sentMeanwhile });
}

import type { ChatMessage } from "../../../shared/conversation.ts";
import { holdsSameItems } from "../../messages/group/useStableList.ts";

export type TurnMessages = readonly ChatMessage[];

/**
 * Groups a conversation's messages into turns. A turn that has not changed stays the same array, so that its view is
 * not drawn again.
 */
export class MessageGroupProjector {
  #turns: readonly TurnMessages[] = [];

  project(messages: readonly ChatMessage[]): readonly TurnMessages[] {
    const turns: ChatMessage[][] = [];
    let loopId: string | undefined;
    for (const message of messages) {
      if (message.role === "system") continue;
      if (message.loopId && message.loopId === loopId) turns.at(-1)?.push(message);
      else turns.push([message]);
      loopId = message.loopId;
    }
    const before = this.#turns;
    const now = turns.map((turn, place) => {
      const known = before[place] ?? turn;
      return holdsSameItems(known, turn) ? known : turn;
    });
    if (!holdsSameItems(now, before)) this.#turns = now;
    return this.#turns;
  }
}

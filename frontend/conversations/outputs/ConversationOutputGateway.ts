/*
 * Gathers look-ups in a map until a timer fires, then sends them in batches and settles each
 * waiting promise by its position in the answer.
 */
import { MOST_IN_REQUEST } from "../../../shared/api/conversations.ts";
import type { OutputFileSource, OutputResolveInput } from "../../../shared/conversationFiles.ts";
import { chunksOf } from "../../shell/chunksOf.ts";

type Waiting = PromiseWithResolvers<OutputFileSource> & { input: OutputResolveInput };

/**
 * Finds the files that views are about to show. The look-ups of one render go out in a few requests, and equal ones
 * share an answer.
 */
export class ConversationOutputGateway {
  readonly #resolveAll: (inputs: OutputResolveInput[]) => Promise<OutputFileSource[]>;
  #waiting = new Map<string, Waiting>();

  constructor(resolveAll: (inputs: OutputResolveInput[]) => Promise<OutputFileSource[]>) {
    this.#resolveAll = resolveAll;
  }

  resolve(input: OutputResolveInput): Promise<OutputFileSource> {
    // As a JSON array, the three members can't run into one another.
    const key = JSON.stringify([input.conversationId, input.originalPath, input.workspacePath]);
    let waiting = this.#waiting.get(key);
    if (!waiting) {
      // Only the look-up that finds the map empty starts the timer, so this check has to come
      // before the entry is added.
      if (this.#waiting.size === 0) setTimeout(() => this.#flush());
      waiting = { input, ...Promise.withResolvers<OutputFileSource>() };
      this.#waiting.set(key, waiting);
    }
    return waiting.promise;
  }

  #flush(): void {
    const all = [...this.#waiting.values()];
    // Emptied before sending: a look-up made while a request is under way starts a new round, so
    // answers are not kept for later.
    this.#waiting.clear();
    for (const batch of chunksOf(all, MOST_IN_REQUEST.references)) void this.#send(batch);
  }

  async #send(batch: Waiting[]): Promise<void> {
    try {
      const sources = await this.#resolveAll(batch.map(({ input }) => input));
      // Answers are matched by place alone. With one too few, some promise would never settle, so
      // the whole batch is rejected instead; other batches are unaffected.
      if (sources.length !== batch.length) {
        throw new Error("Conversation output resolver returned an incomplete batch");
      }
      for (const [place, source] of sources.entries()) batch[place]?.resolve(source);
    } catch (error) {
      for (const { reject } of batch) reject(error);
    }
  }
}

import { setImmediate } from "node:timers/promises";

const SLICE_MS = 8;

/** Lets long work give the event loop its turns: running chats stream through the same loop. */
export class TimeSlices {
  #end = performance.now() + SLICE_MS;

  get isOver(): boolean {
    return performance.now() > this.#end;
  }

  async next(): Promise<void> {
    await setImmediate();
    this.#end = performance.now() + SLICE_MS;
  }
}

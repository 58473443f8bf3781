import { setImmediate } from "node:timers/promises";

const SLICE_MS = 8;

/**
 * Interrupts long work every few milliseconds, so that the event loop can do other things meanwhile, such as streaming
 * answers to the chats.
 */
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

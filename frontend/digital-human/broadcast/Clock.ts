/** Time as the broadcast and its neighbours see it; tests bring their own. */
export interface Clock {
  now(): number;
  /** Returns what cancels it. */
  after(milliseconds: number, run: () => void): () => void;
}

export const pageClock: Clock = {
  now: () => performance.now(),
  after(milliseconds, run) {
    const timer = setTimeout(run, milliseconds);
    return () => clearTimeout(timer);
  },
};

/** Returns what ends it. */
export function every(clock: Clock, milliseconds: number, run: () => void): () => void {
  let cancel = () => {};
  const wait = () => {
    cancel = clock.after(milliseconds, () => {
      wait();
      run();
    });
  };
  wait();
  return () => cancel();
}

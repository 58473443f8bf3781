import type { Feature, Stop } from "../shell/features/Feature.ts";
import { createLogger } from "../shell/logging/logger.ts";

const log = createLogger("startup");

type Features = Record<string, Feature>;

/**
 * Starts the core features one after another, then calls `onReady`. After that all other features start at the same
 * time, and nothing waits for them. If one feature fails to start, the others start all the same.
 */
export function runStartupTasks(core: Features, features: Features, onReady: () => void): Stop {
  let stopped = false;
  const stops: Stop[] = [];
  const startFeature = async ([name, { start = [] }]: [string, Feature]) => {
    for (const task of [start].flat()) {
      if (stopped) return;
      try {
        const stop = await task();
        if (stopped) stop?.();
        else if (stop) stops.push(stop);
      } catch (error) {
        log.warn(`${name} failed`, error);
      }
    }
  };
  const run = async () => {
    for (const entry of Object.entries(core)) await startFeature(entry);
    if (stopped) return;
    onReady();
    for (const entry of Object.entries(features)) void startFeature(entry);
  };
  void run();
  return () => {
    stopped = true;
    for (const stop of stops.reverse()) stop();
  };
}

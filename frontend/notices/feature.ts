import type { Feature } from "../shell/features/Feature.ts";

const started = Promise.withResolvers<void>();

/** A notice that is published earlier finds no channel. */
export const noticesStarted = started.promise;

export const notices: Feature = {
  start: () =>
    import("./startNotices.ts").then(({ startNotices }) => startNotices()).finally(started.resolve),
};

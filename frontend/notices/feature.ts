import type { Feature } from "../shell/features/Feature.ts";

const started = Promise.withResolvers<void>();

/**
 * Resolves once notices can be shown. One that is published earlier finds no channel, and the user may never see it.
 */
export const noticesStarted = started.promise;

export const notices: Feature = {
  start: () =>
    import("./startNotices.ts").then(({ startNotices }) => startNotices()).finally(started.resolve),
};

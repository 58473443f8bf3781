import { once } from "../../shared/once.ts";

/**
 * Starts everything that chat channels need, at most once. The page calls it at its start if the user has a channel;
 * otherwise it is called when he adds his first one.
 */
export const ensureChannelsRun = once(async () => (await import("./startChannels.ts")).startChannels());

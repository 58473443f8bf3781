import { once } from "../../shared/once.ts";

/** Starts what channels need, once. The page does so for a user who has channels; whoever adds the first one calls it. */
export const ensureChannelsRun = once(async () => (await import("./startChannels.ts")).startChannels());

import type { Feature } from "../shell/features/Feature.ts";
import { ensureChannelsRun } from "./channelServices.ts";
import { hasStoredChannels } from "./store/storedChannels.ts";

export const im: Feature = {
  start: async () => (hasStoredChannels() ? ensureChannelsRun() : undefined),
};

import { MessagesSquare } from "lucide-react";
import { provideToRuns } from "../run/runSources.ts";
import type { Feature } from "../shell/features/Feature.ts";
import { ensureChannelsRun } from "./channelServices.ts";
import { hasStoredChannels } from "./store/storedChannels.ts";

export const im: Feature = {
  settingsTabs: [
    {
      id: "im-channels",
      rank: 30,
      icon: MessagesSquare,
      label: (t) => t.sidebar.chatChannels,
      load: () => import("./settings/IMChannelSection.tsx"),
    },
  ],
  platformBadge: () => import("./PlatformBadge.tsx"),
  start: [
    () =>
      provideToRuns({
        pushToChannel: async (request) => (await import("./outbound/channelPush.ts")).pushToChannel(request),
      }),
    async () => (hasStoredChannels() ? ensureChannelsRun() : undefined),
  ],
};

import type { NetworkPlatform } from "../../../shared/api/im.ts";
import type { Stop } from "../../shell/features/Feature.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { receiveFromNetwork } from "../inbound/webhookReceiver.ts";
import type { LoadedPlugin } from "../plugins/loadIMPlugins.ts";
import { PluginHeartbeat } from "../plugins/PluginHeartbeat.ts";
import { useIMChannelStore } from "../store/channelStore.ts";

const log = createLogger("Heartbeat");

/** Lets the platforms of these plugins post messages here, each while one of its channels is switched on. */
export function startPluginHeartbeats(plugins: LoadedPlugin[]): Stop {
  const candidates = plugins.filter(({ manifest }) => manifest.heartbeat);
  /** The heartbeat of each platform. */
  const heartbeats = new Map<string, PluginHeartbeat>();
  const follow = () => {
    const channels = useIMChannelStore.getState().getActiveChannels();
    const active = candidates.filter(({ manifest }) =>
      channels.some(({ platform }) => platform === manifest.platform),
    );
    const platforms = active.map(({ manifest }) => manifest.platform);
    const isNew = platforms.length !== heartbeats.size || !platforms.every((name) => heartbeats.has(name));
    if (isNew) {
      void receiveFromNetwork(active.map(networkPlatformOf)).catch((error) =>
        log.error("The local network could not be let in", error),
      );
    }
    for (const [platform, heartbeat] of heartbeats) {
      if (platforms.includes(platform)) continue;
      heartbeats.delete(platform);
      heartbeat.stop();
    }
    for (const plugin of active) {
      const { platform } = plugin.manifest;
      if (heartbeats.has(platform)) continue;
      const heartbeat = new PluginHeartbeat(plugin, () => report(platform, heartbeat));
      heartbeats.set(platform, heartbeat);
    }
    for (const { manifest } of candidates) showSwitch(manifest.platform, heartbeats.get(manifest.platform));
  };
  follow();
  const unsubscribe = useIMChannelStore.subscribe(follow);
  return () => {
    unsubscribe();
    for (const heartbeat of heartbeats.values()) heartbeat.stop();
  };
}

/**
 * A platform that can be told a whole address for its messages gets one that contains the token. Others take only host
 * and port, and can't send the token: the host accepts messages from their computer (`senderHost`) without it.
 */
function networkPlatformOf({ manifest: { platform, heartbeat } }: LoadedPlugin): NetworkPlatform {
  const takesAddress = heartbeat !== undefined && "notification_url" in heartbeat.bodyTemplate;
  const senderHost = URL.parse(heartbeat?.url ?? "")?.hostname;
  return { platform, ...(!takesAddress && senderHost && { senderHost }) };
}

/**
 * Updates the status of the platform's channels that were switched on or off. All others keep theirs, which may come
 * from an answer that was sent.
 */
function showSwitch(platform: string, heartbeat: PluginHeartbeat | undefined): void {
  const { getChannelsByPlatform, setChannelStatus } = useIMChannelStore.getState();
  for (const { id, enabled, status } of getChannelsByPlatform(platform)) {
    if (enabled && heartbeat && status === "disconnected") {
      setChannelStatus(id, heartbeat.status, heartbeat.failure);
    }
    if (!enabled && status !== "disconnected") setChannelStatus(id, "disconnected");
  }
}

function report(platform: string, { status, failure }: PluginHeartbeat): void {
  const { getActiveChannels, setChannelStatus } = useIMChannelStore.getState();
  for (const channel of getActiveChannels()) {
    if (channel.platform === platform) setChannelStatus(channel.id, status, failure);
  }
}

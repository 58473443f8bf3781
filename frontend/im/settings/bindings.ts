import { ensureChannelsRun } from "../channelServices.ts";
import { channelProvisioningService } from "../store/ChannelProvisioningService.ts";
import { useIMChannelStore } from "../store/channelStore.ts";
import type { IMChannel, NewIMChannel } from "../store/IMChannel.ts";
import type { WeChatCredentials } from "../wechat/iLinkApi.ts";
import type { FeishuRegistration } from "./FeishuQrOnboardingStrategy.ts";

type Binding = Pick<IMChannel, "appId" | "appSecret"> & Partial<IMChannel>;

/**
 * Returns the id of the new channel. A missing name is replaced by a default one: if the channel were refused, the
 * credentials of the scanned QR code would be lost.
 */
export async function addChannel(channel: Omit<NewIMChannel, "capability">): Promise<string> {
  const folder = await channelProvisioningService.ensureWorkspace(channel.platform);
  const id = useIMChannelStore.getState().addChannel({
    ...channel,
    name: channel.name.trim() || channelProvisioningService.getDefaultName(channel.platform),
    capability: "full",
    workspacePaths: [folder],
  });
  void ensureChannelsRun();
  return id;
}

export function weChatBinding(credentials: WeChatCredentials): Binding {
  return { appId: credentials.ilinkBotId, appSecret: JSON.stringify(credentials), authMode: "qr" };
}

/** Whoever has scanned the QR code of this bot counts as the user himself. */
export function feishuBinding({ appId, appSecret, ownerOpenId }: FeishuRegistration): Binding {
  return { appId, appSecret, authMode: "qr", ...(ownerOpenId && { ownerId: ownerOpenId }) };
}

/**
 * Feishu gives the same people other ids in each app. If the bot belongs to a new app, the ids of the old one are
 * useless and are removed.
 */
export function feishuRebinding(channel: IMChannel, registration: FeishuRegistration): Binding {
  const binding = feishuBinding(registration);
  if (channel.appId === registration.appId || !registration.ownerOpenId) return binding;
  return { ...binding, allowedUsers: [], defaultPushUserIds: [] };
}

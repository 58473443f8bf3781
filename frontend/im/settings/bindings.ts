import { ensureChannelsRun } from "../channelServices.ts";
import { channelProvisioningService } from "../store/ChannelProvisioningService.ts";
import { useIMChannelStore } from "../store/channelStore.ts";
import type { IMChannel, NewIMChannel } from "../store/IMChannel.ts";
import type { WeChatCredentials } from "../wechat/iLinkApi.ts";
import type { FeishuRegistration } from "./FeishuQrOnboardingStrategy.ts";

type Binding = Pick<IMChannel, "appId" | "appSecret"> & Partial<IMChannel>;

/** Gives the channel's id. Without a name it gets the platform's: a code that was scanned must not be lost. */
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

/** Whoever has bound the bot is the user. */
export function feishuBinding({ appId, appSecret, ownerOpenId }: FeishuRegistration): Binding {
  return { appId, appSecret, authMode: "qr", ...(ownerOpenId && { ownerId: ownerOpenId }) };
}

/** Another app knows the same people by other ids, so those of the old one mean nobody. */
export function feishuRebinding(channel: IMChannel, registration: FeishuRegistration): Binding {
  const binding = feishuBinding(registration);
  if (channel.appId === registration.appId || !registration.ownerOpenId) return binding;
  return { ...binding, allowedUsers: [], defaultPushUserIds: [] };
}

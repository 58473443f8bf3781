import type { SentMeanwhile } from "../../../shared/RunOrigin.ts";

/** "unheard": it is switched on, and nothing has shown yet that messages get through. */
export type ChannelStatus = "disconnected" | "connecting" | "unheard" | "connected" | "error";

/** One configured account on a chat platform: a bot that people write to. */
export interface IMChannel {
  id: string;
  /** "feishu", "dingtalk", "wecom", "slack", "wechat", "custom", or that of a plugin. */
  platform: string;
  name: string;
  /** The id of the platform's app; for WeChat that of the bot. */
  appId: string;
  /** In memory only. For WeChat it is the JSON text of the bot's credentials. */
  appSecret: string;
  /** WeCom's application, in digits. */
  agentId?: string;
  /** DingTalk's robot. */
  robotCode?: string;
  /** Whether the credentials were typed in, or came by scanning a code. */
  authMode: "app" | "qr";
  capability: string;
  responseMode: "all_messages";
  /** The user himself on this platform, by his own word or because he has bound the channel. */
  ownerId?: string;
  /** The user has said that he himself does not write to it. */
  isForOthers?: boolean;
  /** A notice has asked him which of the writers he is. */
  hasAskedForOwner?: boolean;
  /** Ids of people whom the user knows and lets in. Whoever else writes is answered as a stranger. */
  allowedUsers: string[];
  /** Who gets what is pushed to the channel without naming anyone. */
  defaultPushUserIds: string[];
  defaultPushChatIds: string[];
  /** The first is the working folder of the channel's conversations. */
  workspacePaths: string[];
  /** How long a chat may rest before it begins a new conversation; 0 is for ever. */
  sessionTimeoutMinutes: number;
  maxRoundsPerSession: number;
  enabled: boolean;
  status: ChannelStatus;
  createdAt: number;
  updatedAt: number;
  lastError?: string;
  /** The host's secret store holds the secret. */
  hasAppSecret?: boolean;
  /** Of the conversations that the channel begins. */
  projectId?: string;
}

/** What a new channel is made of; the rest has defaults. */
export type NewIMChannel = Pick<IMChannel, "platform" | "name" | "appId" | "appSecret"> &
  Partial<
    Pick<
      IMChannel,
      | "agentId"
      | "robotCode"
      | "authMode"
      | "capability"
      | "ownerId"
      | "allowedUsers"
      | "defaultPushUserIds"
      | "defaultPushChatIds"
      | "workspacePaths"
      | "sessionTimeoutMinutes"
    >
  >;

/** One chat of a channel, or one sender in a group, bound to one conversation. */
export interface IMSession {
  key: string;
  channelId: string;
  conversationId: string;
  lastActiveAt: number;
  messageCount: number;
  /** Who wrote first. */
  userId: string;
  userName: string;
  /** The beginning of the first message: by it the user knows which writer he is where a platform gives only ids. */
  firstWords?: string;
  capability: string;
  platform: string;
  chatId: string;
  chatName?: string;
  isDirect: boolean;
  /** Read with `sentMeanwhileIn`. */
  sentMeanwhile?: SentMeanwhile[] | string;
  /** Where DingTalk takes answers for this chat, for a while. In memory only, as are the three below. */
  sessionWebhook?: string;
  sessionWebhookUpdatedAt?: number;
  /** Without it WeChat takes no message to this user. */
  contextToken?: string;
  contextTokenUpdatedAt?: number;
}

import { defineTexts } from "../language.ts";

/** Why a message that the agent sends into a chat channel on its own, not as an answer, was not delivered. */
export const channelPushTexts = defineTexts(
  {
    channelOff: "渠道「{name}」当前未启用。",
    channelMissing: "找不到渠道“{channel}”。可先调用 list 查看渠道和会话。",
    noTarget:
      "频道「{name}」尚未配置主动推送目标。可在频道设置中填写默认用户或群聊 ID；也可以直接指定 target_id 发送，无需先建立历史会话。",
    partlySent: "已发送 {sent}/{count} 个目标；其余目标未成功：{reason}",
    unknownReason: "未知原因",
    noneSent: "所有目标均未发送成功。",
    sendFailed: "发送失败：{reason}",
    unconfirmed: "平台没有及时确认，消息很可能已经送达。请先核实，不要直接重发。",
    unknownError: "未知错误",
    weChatNeedsWord:
      "微信会话令牌尚不可用或已经失效。请让该微信用户再给机器人发送任意一条消息，Tavo 会自动刷新令牌，之后通知可持续主动推送。",
  },
  {
    channelOff: "The channel “{name}” is switched off.",
    channelMissing: "There is no channel “{channel}”.",
    noTarget:
      "The channel “{name}” has nobody to send to. Choose yourself, or default recipients, in Settings → Chat channels.",
    partlySent: "{sent} of {count} recipients got it. The others did not: {reason}",
    unknownReason: "unknown reason",
    noneSent: "It reached none of the recipients.",
    sendFailed: "Sending failed: {reason}",
    unconfirmed:
      "The platform has not confirmed the message in time. It has most likely arrived: check before you send it again.",
    unknownError: "unknown error",
    weChatNeedsWord:
      "WeChat lets the bot write only to people who have written to it lately. Ask the recipient to send the bot any message.",
  },
);

export type ChannelPushTexts = (typeof channelPushTexts)["zh-CN"];

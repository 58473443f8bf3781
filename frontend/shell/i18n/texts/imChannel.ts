import { defineTexts } from "../language.ts";

export const imChannelTexts = defineTexts(
  {
    platforms: {
      feishu: "飞书",
      dingtalk: "钉钉",
      wecom: "企业微信",
      slack: "Slack",
      wechat: "微信",
      custom: "自定义 HTTP",
    },
    sessionQueueFull: "还有多条消息在排队，这一条没有收下。请等前面的处理完再发。",
    sessionResetConfirm: "已开始新对话。发送“继续上次对话”可以回到之前的内容。",
    sessionRecovered: "已回到上次的对话：{context}",
    sessionExpiredHint: "距离上次对话已有一段时间，这是一个新对话。发送“继续上次对话”可以回到之前的内容。",
    longRunning: "任务还在处理中，完成后会把结果发给你。",
    runStopped: "这次处理被中止了，没有完成。需要的话请再发一次。",
    onlyPlainText: "我在这里只能读纯文字，读不了图片、文件和带格式的消息。请改用纯文字发送。",
    senderNotAllowed: "你还没有使用这个助手的权限。请把你的 ID 发给管理员，由他加入允许名单：{id}",
    noCredentials: "没有可用的应用凭证，回复没有送达。请检查频道的 App ID 和 App Secret。",
    noReplyTarget: "消息里没有可以回复的会话，回复没有送达。",
    pushFailed: "主动推送失败：{reason}",
    unconfirmed: "平台没有及时确认，消息很可能已经送达。没有看到的话，请再发一次。",
    robotCodeMissing: "主动推送缺少 Robot Code，请在频道设置中填写",
    agentIdMissing: "向用户主动推送需要 Agent ID，请在频道设置中填写",
    agentIdInvalid: "Agent ID 必须是有效数字",
    invalidUsers: "（无效用户：{users}）",
    onlyInvalidUsers: "主动推送未送达：无效用户 {users}",
    noReplyWay: "该平台不支持回复消息，回复没有送达。",
    wechatLoginExpired: "微信登录已过期，请重新扫码绑定",
    heartbeatFailed: "没能把本机地址告诉平台：{reason}",
  },
  {
    platforms: {
      feishu: "Feishu",
      dingtalk: "DingTalk",
      wecom: "WeCom",
      slack: "Slack",
      wechat: "WeChat",
      custom: "Custom HTTP",
    },
    sessionQueueFull:
      "Several messages are still waiting, so this one was not taken. Please send it again once they are done.",
    sessionResetConfirm: 'A new conversation has begun. Send "/continue" to go back to the last one.',
    sessionRecovered: "Back in your last conversation: {context}",
    sessionExpiredHint:
      'It has been a while, so this is a new conversation. Send "/continue" to go back to the last one.',
    longRunning: "Still working on it. You will get the result here.",
    runStopped: "This was stopped before it was done. Send it again if you still need it.",
    onlyPlainText:
      "I can only read plain text here, no pictures, files or formatted messages. Please send it as plain text.",
    senderNotAllowed:
      "You may not use this assistant yet. Give your ID to its owner, who can add it to the allowed users: {id}",
    noCredentials: "The reply was not delivered: the channel has no usable App ID and App Secret.",
    noReplyTarget: "The reply was not delivered: the message names no chat to answer in.",
    pushFailed: "The message was refused: {reason}",
    unconfirmed:
      "The platform has not confirmed it in time; it has most likely arrived. If not, send it again.",
    robotCodeMissing: "The Robot Code is missing in the channel's settings",
    agentIdMissing: "The Agent ID is missing in the channel's settings",
    agentIdInvalid: "The Agent ID must be a number",
    invalidUsers: " (unknown users: {users})",
    onlyInvalidUsers: "The message was not delivered: unknown users {users}",
    noReplyWay: "The reply was not delivered: this platform takes no replies.",
    wechatLoginExpired: "The WeChat login has expired. Scan a code to bind it again.",
    heartbeatFailed: "The platform could not be told this computer's address: {reason}",
  },
);

export const channelFailures = {
  "channels.feishuAppId": ["飞书 App ID 格式无效", "This is not a Feishu app ID"],
  "channels.feishuAppSecret": ["飞书 App Secret 不能为空", "Enter the Feishu app secret"],
} as const;

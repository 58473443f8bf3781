/** Where the platforms' public APIs are. The host puts a gateway or a stand-in in their place where one is set. */
export const platformHosts = {
  feishu: "https://open.feishu.cn",
  dingtalk: "https://api.dingtalk.com",
  wecom: "https://qyapi.weixin.qq.com",
  slack: "https://slack.com",
  wechat: "https://ilinkai.weixin.qq.com",
  wechatMedia: "https://novac2c.cdn.weixin.qq.com",
  /** Where apps are registered. */
  feishuAccounts: "https://accounts.feishu.cn",
  larkAccounts: "https://accounts.larksuite.com",
};

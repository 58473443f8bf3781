/** The addresses of the platforms' public APIs. The host replaces them if a gateway or a test server is configured. */
export const platformHosts = {
  feishu: "https://open.feishu.cn",
  dingtalk: "https://api.dingtalk.com",
  wecom: "https://qyapi.weixin.qq.com",
  slack: "https://slack.com",
  wechat: "https://ilinkai.weixin.qq.com",
  wechatMedia: "https://novac2c.cdn.weixin.qq.com",
  /** Feishu and Lark create new apps at these two addresses. */
  feishuAccounts: "https://accounts.feishu.cn",
  larkAccounts: "https://accounts.larksuite.com",
};

import type { Translated } from "../Translated.ts";

export const runtimeZhCN = {
  backend: {
    connectionErrorTitle: "本机后端服务连接异常",
    blockedWithMessage:
      "{message} 请检查 Windows Defender 防火墙、第三方安全软件或企业网络策略，并寻求系统管理员帮助。",
    blockedDefault:
      "已尝试自动修复防火墙规则，但仍无法连接 127.0.0.1:21777。请检查 Windows Defender 防火墙、第三方安全软件或企业网络策略，并寻求系统管理员帮助。",
    openSecuritySettings: "打开安全设置",
    repairUnavailable: "无法调用系统修复能力。",
    recoveredTitle: "本机后端服务已恢复",
    recoveredDefault: "TavoAgent 已恢复 127.0.0.1:21777 连接。",
  },
  api: {
    timeout: "本地服务请求超时：{path}（{seconds} 秒）",
  },
} as const;

export const runtimeEnUS: Translated<typeof runtimeZhCN> = {
  backend: {
    connectionErrorTitle: "Local backend service connection error",
    blockedWithMessage:
      "{message} Please check Windows Defender Firewall, third-party security software, or your corporate network policy, and ask your system administrator for help.",
    blockedDefault:
      "Automatic firewall rule repair was attempted, but the connection to 127.0.0.1:21777 still fails. Please check Windows Defender Firewall, third-party security software, or your corporate network policy, and ask your system administrator for help.",
    openSecuritySettings: "Open security settings",
    repairUnavailable: "Unable to invoke the system repair capability.",
    recoveredTitle: "Local backend service restored",
    recoveredDefault: "TavoAgent has restored the connection to 127.0.0.1:21777.",
  },
  api: {
    timeout: "Local service request timed out: {path} ({seconds}s)",
  },
};

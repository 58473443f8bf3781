import type { Translated } from "../Translated.ts";

export const startUpZhCN = {
  app: {
    recoveryInterrupted: "⚠️ 上次对话在第 {turn} 轮{status}。你可以继续发送消息恢复工作。",
    pythonInstallFailed: "Python 环境安装失败",
    pythonReady: "Python 环境已就绪",
    pythonConfiguring: "正在配置 Python 环境",
    pythonFirstRunHint: "首次使用需要联网下载，完成后将离线复用。",
    expandCustomerService: "展开客服",
    collapseCustomerService: "收起客服",
    customerServiceGreeting: "有什么我能帮你？",
    customerServiceLabel: "联系客服",
  },
} as const;

export const startUpEnUS: Translated<typeof startUpZhCN> = {
  app: {
    recoveryInterrupted:
      "⚠️ The previous conversation stopped at turn {turn} ({status}). Send a message to resume.",
    pythonInstallFailed: "Python setup failed",
    pythonReady: "Python environment is ready",
    pythonConfiguring: "Setting up the Python environment",
    pythonFirstRunHint: "The first run needs a network download; later runs reuse it offline.",
    expandCustomerService: "Show support",
    collapseCustomerService: "Hide support",
    customerServiceGreeting: "How can I help?",
    customerServiceLabel: "Contact support",
  },
};

import type { Translated } from "../Translated.ts";

export const shellExtrasZhCN = {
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
  sidebar: {
    conversationCompleted: "对话已完成",
    conversationNeedsAttention: "对话需要处理",
    conversationRunning: "对话进行中",
    automationWorkspace: "定时任务空间",
    showRemainingConversations: "显示剩余 {count} 个会话",
  },
  panel: {
    imagePreview: "图片预览",
    saveFile: "保存文件",
    editFile: "编辑文件",
    largeFileTitle: "文件较大（{size} MB），仅预览前 512 KB，当前为只读模式。",
    largeFileBanner: "文件较大（{size} MB）· 仅预览前 512 KB，只读",
    noWorkspaceDirectory: "当前会话尚未设置工作目录",
    workspaceEmpty: "工作区为空",
    selectFileToPreview: "从项目目录选择文件以预览",
    filterFilesPlaceholder: "筛选文件…",
    subagentUsingModel: "正在使用 {model}",
    subagentDelegatedTask: "委托任务",
    subagentShowFullTask: "展开全文",
    subagentEarlierOmitted: "较早的活动已省略。",
    subagentStopped: "该子代理已停止（主对话被中断）。",
    subagentWaitingFirstEvent: "正在等待子代理写入第一条对话明细…",
    subagentNoTranscript: "这个子代理没有可显示的对话记录。",
  },
  project: {
    expertCreateTitle: "创建行业专家",
    expertCreateDesc: "创建一个拥有独立指令、资料和任务记录的专家工作空间",
    expertModeScratch: "创建新的专家空间",
    expertModeScratchDesc: "创建独立目录，并配置专家的工作职责",
    expertModeExistingFolder: "绑定已有资料目录",
    expertModeExistingFolderDesc: "使用现有文件夹作为专家工作空间",
    expertConflictUpgrade: "此目录已属于项目“{name}”，创建后将升级为专家工作空间。",
  },
  guide: {
    title: "先连接一个 AI 模型",
    subtitle:
      "连接后，TavoAgent 才能理解任务、处理资料、调用技能并生成结果。你可以使用企业提供的模型服务，或配置自己的 API Key。",
    step3Desc: "保存后即可使用会话、技能和自动化能力",
    configureNow: "立即配置 AI 模型",
  },
  topBar: {
    pageTools: "页面工具",
    openWorkbench: "打开工作台",
    languageChinese: "中文",
    languageEnglish: "英文",
  },
  share: {
    htmlExportFilter: "HTML 对话导出",
  },
  schedule: {
    saving: "保存中…",
  },
  preview: {
    xlsxTruncated: "仅预览前 1000 行、200 列",
  },
  stores: {
    modelGlm47FlashFree: "GLM-4.7 Flash (免费)",
    migratedCustomProvider: "自定义 API (迁移)",
    migratedLocalProvider: "本地模型 (迁移)",
  },
  skillKey: {
    reasonMissing: "未获取到 SkillKey（后端未返回）",
    reasonCreated: "Key 文件不存在，已创建",
    reasonAccountMismatch: "AccountCode 不匹配（旧:{old}），获取失败，保留旧值",
    accountCodeNone: "无",
    reasonAccountMismatchUpdated: "AccountCode 不匹配，已更新",
    reasonUpToDate: "已是最新，无需同步",
  },
} as const;

export const shellExtrasEnUS: Translated<typeof shellExtrasZhCN> = {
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
  sidebar: {
    conversationCompleted: "Conversation completed",
    conversationNeedsAttention: "Conversation needs attention",
    conversationRunning: "Conversation in progress",
    automationWorkspace: "Scheduled task workspace",
    showRemainingConversations: "Show {count} more {count:conversation|conversations}",
  },
  panel: {
    imagePreview: "Image preview",
    saveFile: "Save file",
    editFile: "Edit file",
    largeFileTitle:
      "This file is large ({size} MB). Only the first 512 KB is previewed, and the view is read-only.",
    largeFileBanner: "Large file ({size} MB) · first 512 KB only, read-only",
    noWorkspaceDirectory: "This conversation has no working directory yet",
    workspaceEmpty: "The workspace is empty",
    selectFileToPreview: "Select a file from the project folder to preview it",
    filterFilesPlaceholder: "Filter files…",
    subagentUsingModel: "Using {model}",
    subagentDelegatedTask: "Delegated task",
    subagentShowFullTask: "Show full task",
    subagentEarlierOmitted: "Earlier activity was omitted.",
    subagentStopped: "This subagent was stopped when the main run was interrupted.",
    subagentWaitingFirstEvent: "Waiting for the first transcript event…",
    subagentNoTranscript: "No transcript is available for this subagent.",
  },
  project: {
    expertCreateTitle: "New industry expert",
    expertCreateDesc: "Create an expert workspace with its own instructions, materials, and task history",
    expertModeScratch: "Create a new expert workspace",
    expertModeScratchDesc: "Create a dedicated folder and define the expert’s responsibilities",
    expertModeExistingFolder: "Use an existing folder",
    expertModeExistingFolderDesc: "Use an existing folder as the expert workspace",
    expertConflictUpgrade:
      "This folder already belongs to the project “{name}”. Creating the expert will upgrade it to an expert workspace.",
  },
  guide: {
    title: "Connect an AI model first",
    subtitle:
      "TavoAgent needs a model connection to understand tasks, process materials, use skills, and produce results. Use the model service provided by your company, or configure your own API key.",
    step3Desc: "Once saved, conversations, skills, and automation are ready to use",
    configureNow: "Configure an AI model now",
  },
  topBar: {
    pageTools: "Page tools",
    openWorkbench: "Open the workbench",
    languageChinese: "Chinese",
    languageEnglish: "English",
  },
  share: {
    htmlExportFilter: "HTML conversation export",
  },
  schedule: {
    saving: "Saving…",
  },
  preview: {
    xlsxTruncated: "Previewing only the first 1,000 rows and 200 columns",
  },
  stores: {
    modelGlm47FlashFree: "GLM-4.7 Flash (Free)",
    migratedCustomProvider: "Custom API (migrated)",
    migratedLocalProvider: "Local model (migrated)",
  },
  skillKey: {
    reasonMissing: "No SkillKey was returned by the server",
    reasonCreated: "Key file was missing; created",
    reasonAccountMismatch: "AccountCode mismatch (was {old}); fetch failed, keeping the previous value",
    accountCodeNone: "none",
    reasonAccountMismatchUpdated: "AccountCode mismatch; updated",
    reasonUpToDate: "Already up to date; no sync needed",
  },
};

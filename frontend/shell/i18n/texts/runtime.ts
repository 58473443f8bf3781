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
  overlay: {
    statusProcessing: "处理中",
    statusLatestMessage: "最近一条消息",
    restoreDialog: "恢复对话框",
    collapseLatestMessage: "收起最近消息",
    recentOneLabel: "最近 1 条",
    expandLatestMessage: "展开最近消息",
    placeholderRunning: "继续输入，消息将在当前任务后处理",
    placeholderIdle: "随心输入",
    continueDialog: "继续对话",
    taskRunning: "任务进行中",
    send: "发送",
    collapseDialog: "收起对话框",
  },
  interrupt: {
    actionRequestFallback: "AI 请求执行此操作",
  },
  notices: {
    meetingPrep: "会议准备",
    permissionRequest: "需要您确认",
    userInputNeeded: "需要输入",
    agentError: "Agent 错误",
    scheduleFired: "定时任务触发",
    taskComplete: "任务完成",
    skillProposalOffer: "技能建议",
    skillDraftReady: "技能草稿就绪",
    skillPatch: "技能更新",
    stuckDetection: "任务卡住",
    imInbound: "收到消息",
    contextResume: "上下文恢复",
    deepFocusEnter: "进入深度专注",
    deepFocusExit: "退出深度专注",
  },
  noticeBodies: {
    update: "v{version} 正在后台更新",
    task: "任务：{title}",
    other: "「{name}」",
  },
  product: {
    navExpertsDomestic: "行业专家",
    navKnowledgeBaseDomestic: "企业知识库",
    navCommunicationDomestic: "客户沟通",
    welcomeTitleDomestic: "让企业工作，从一句话开始",
    welcomeSubtitleDomestic: "把知识、技能和自动化，变成企业每天都能用的生产力。",
    welcomePlaceholderDomestic: "输入你的工作任务，例如：根据产品资料生成销售方案，并整理成 PPT",
  },
  conversation: {
    expertNotLoaded: "当前会话绑定的专家「{name}」未加载，无法按专家身份发送。",
    expertMissingSystemPrompt: "当前会话绑定的专家「{name}」缺少 systemPrompt，已拒绝回退到基础助手。",
  },
  enterpriseModel: {
    queryTooFrequent: "模型配置查询太频繁，请稍后重试",
    serviceUnavailable: "模型服务暂时不可用，请稍后重试",
    loginNameRefused: "账号服务没有接受登录名“{name}”，可能不支持其中的字符。请改用手机号登录，或联系客服",
    notProvisioned: "当前账号暂未开通模型服务",
    configIncomplete: "模型配置不完整，请刷新或联系客服",
    noLocalConfigToBind: "没有找到可绑定的预装模型配置",
    bindFailed: "绑定失败，请稍后重试",
    loginChanged: "登录状态已变化，请重新发送",
    refreshOrTopUp: "{problem}，请在 Tavo 设置 → 模型服务中刷新状态或充值续费",
    topUpOrRenew: "{problem}，请在 Tavo 设置 → 模型服务中充值或续费，然后刷新状态",
  },
  skills: {
    refreshMissing: "未获取到 SkillKey，请确认账号已开通技能权限",
    refreshSuccess: "SkillKey 已更新",
  },
  run: {
    modelConfigChanged: "模型配置已变化，请重新发送",
    imagesUnseenTitle: "{model} 不能识别图片",
    imagesUnseen: "图片没有发给模型，只告诉了它文件位置。需要看图时，请换用支持图片的模型再发一次。",
    connectionLost: "与本机服务的连接中断，回答没有完成。请重新发送。",
  },
  aiServices: {
    providerVolcengine: "火山引擎 (Volcengine)",
    providerBailian: "阿里百炼 (Bailian)",
    providerOpenaiCodex: "OpenAI Codex（ChatGPT 订阅）",
    providerDeepseek: "深度求索 (DeepSeek)",
    providerMoonshot: "月之暗面 (Moonshot)",
    providerZhipu: "智谱 AI (Zhipu)",
    providerSiliconflow: "硅基流动 (SiliconFlow)",
    providerXiaomi: "小米 MiMo (Xiaomi)",
    providerEnterprise: "企业模型",
  },
  api: {
    timeout: "本地服务请求超时：{path}（{seconds} 秒）",
    fileInUse: "文件正在其他程序中打开，例如 Excel 或 WPS。请先在那里关闭它，再试一次。",
    fileMissing: "文件或文件夹已不在原处。它可能被移动或删除，或者所在的磁盘没有连接。",
    fileForbidden: "没有权限使用这个文件或文件夹。",
    diskFull: "磁盘已满。请先腾出一些空间，再试一次。",
    serverUnreachable: "无法连接服务器。请检查网络，再试一次。",
    serverSilent: "服务器没有及时响应。请稍后再试。",
  },
  browserWorkspace: {
    unavailable: "Tavo 独立浏览器窗口不可用",
    emptyUrl: "浏览器链接不能为空",
    unsupportedProtocol: "仅支持 HTTP/HTTPS 链接",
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
  overlay: {
    statusProcessing: "Working",
    statusLatestMessage: "Latest message",
    restoreDialog: "Restore the chat",
    collapseLatestMessage: "Collapse the latest message",
    recentOneLabel: "Latest message",
    expandLatestMessage: "Expand the latest message",
    placeholderRunning: "Type to continue; the message will be handled after the current task",
    placeholderIdle: "Type anything",
    continueDialog: "Continue the conversation",
    taskRunning: "Task in progress",
    send: "Send",
    collapseDialog: "Collapse the chat",
  },
  interrupt: {
    actionRequestFallback: "The AI wants to perform this action",
  },
  notices: {
    meetingPrep: "Meeting preparation",
    permissionRequest: "Your approval is needed",
    userInputNeeded: "Input needed",
    agentError: "Agent error",
    scheduleFired: "Scheduled task triggered",
    taskComplete: "Task complete",
    skillProposalOffer: "Skill suggestion",
    skillDraftReady: "Skill draft ready",
    skillPatch: "Skill update",
    stuckDetection: "Task stuck",
    imInbound: "New message",
    contextResume: "Context resumed",
    deepFocusEnter: "Entered deep focus",
    deepFocusExit: "Exited deep focus",
  },
  noticeBodies: {
    update: "v{version} downloads in the background",
    task: "Task: {title}",
    other: "“{name}”",
  },
  product: {
    navExpertsDomestic: "Industry experts",
    navKnowledgeBaseDomestic: "Enterprise knowledge base",
    navCommunicationDomestic: "Customer communication",
    welcomeTitleDomestic: "Enterprise work, starting from a single sentence",
    welcomeSubtitleDomestic:
      "Turn knowledge, skills and automation into everyday productivity for your company.",
    welcomePlaceholderDomestic:
      "Enter your work task, e.g. draft a sales proposal from product materials and turn it into a PPT",
  },
  conversation: {
    expertNotLoaded:
      'The expert "{name}" bound to this conversation is not loaded, so it cannot be sent as an expert.',
    expertMissingSystemPrompt:
      'The expert "{name}" bound to this conversation has no systemPrompt; falling back to the base assistant was refused.',
  },
  enterpriseModel: {
    queryTooFrequent: "Model configuration is being queried too frequently. Please try again later.",
    serviceUnavailable: "The model service is temporarily unavailable. Please try again later.",
    loginNameRefused:
      "The account service has not accepted the login name “{name}”, perhaps for its characters. Sign in with your phone number, or contact support.",
    notProvisioned: "This account has not activated the model service yet.",
    configIncomplete: "The model configuration is incomplete. Please refresh or contact support.",
    noLocalConfigToBind: "No bundled model configuration was found to bind.",
    bindFailed: "Binding failed. Please try again later.",
    loginChanged: "Your login state has changed. Please send again.",
    refreshOrTopUp: "{problem}. Please refresh the status or top up in Tavo Settings → Model Service.",
    topUpOrRenew:
      "{problem}. Please top up or renew in Tavo Settings → Model Service, then refresh the status.",
  },
  skills: {
    refreshMissing: "Failed to obtain the SkillKey. Please make sure the account has skill access enabled.",
    refreshSuccess: "SkillKey updated",
  },
  run: {
    modelConfigChanged: "The model configuration has changed. Please send again.",
    imagesUnseenTitle: "{model} cannot see pictures",
    imagesUnseen:
      "It was only told where the files are. To have them looked at, choose a model that reads images and send again.",
    connectionLost:
      "The connection to the local service was lost before the answer was complete. Please send again.",
  },
  aiServices: {
    providerVolcengine: "Volcengine",
    providerBailian: "Bailian",
    providerOpenaiCodex: "OpenAI Codex (ChatGPT subscription)",
    providerDeepseek: "DeepSeek",
    providerMoonshot: "Moonshot",
    providerZhipu: "Zhipu AI",
    providerSiliconflow: "SiliconFlow",
    providerXiaomi: "Xiaomi MiMo",
    providerEnterprise: "Enterprise model",
  },
  api: {
    timeout: "Local service request timed out: {path} ({seconds}s)",
    fileInUse: "Another program has the file open, such as Excel. Close it there, then try again.",
    fileMissing:
      "The file or folder is no longer there. It was moved or deleted, or its drive is not connected.",
    fileForbidden: "You have no permission for this file or folder.",
    diskFull: "The disk is full. Make some room, then try again.",
    serverUnreachable: "The server cannot be reached. Check your connection, then try again.",
    serverSilent: "The server did not answer in time. Try again later.",
  },
  browserWorkspace: {
    unavailable: "The Tavo standalone browser window is unavailable",
    emptyUrl: "The browser link cannot be empty",
    unsupportedProtocol: "Only HTTP/HTTPS links are supported",
  },
};

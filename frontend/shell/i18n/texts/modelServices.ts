import type { Translated } from "../Translated.ts";

export const modelServicesZhCN = {
  aiServices: {
    manualProviders: "手动配置服务商",
    collapse: "收起",
    expandAll: "展开全部",
    expandMore: "展开更多（{count}）",
    modelCatalogEmpty: "真实模型目录为空，请稍后重试或手动添加",
    reloginToRefresh: "请重新登录后刷新",
    notLoggedIn: "未登录",
    hideApiKey: "隐藏 API Key",
    showApiKey: "显示 API Key",
    removeModel: "移除 {name}",
    codexAuth: "Codex 授权",
    codexSubscribed: "已通过 ChatGPT 订阅认证",
    codexAuthHint: "浏览器登录后，Tavo 会安全保存并自动刷新凭据",
    codexNotLoggedIn: "尚未登录 ChatGPT",
    codexLogin: "登录 ChatGPT",
    codexLogout: "退出登录",
    codexAuthRequired: "请先完成 ChatGPT 授权",
    unmatchedModels: "未找到匹配模型",
    showMoreCount: "再显示 {count} 个",
    modelsNotFetched: "未获取到模型，请手动添加",
    fetchFailed: "获取失败",
  },
} as const;

export const modelServicesEnUS: Translated<typeof modelServicesZhCN> = {
  aiServices: {
    manualProviders: "Manually configured providers",
    collapse: "Collapse",
    expandAll: "Show all",
    expandMore: "Show {count} more",
    modelCatalogEmpty: "The model catalog is empty. Try again later or add models manually.",
    reloginToRefresh: "Sign in again to refresh",
    notLoggedIn: "Not signed in",
    hideApiKey: "Hide API key",
    showApiKey: "Show API key",
    removeModel: "Remove {name}",
    codexAuth: "Codex authorization",
    codexSubscribed: "Authenticated with a ChatGPT subscription",
    codexAuthHint:
      "After signing in through the browser, Tavo stores the credentials securely and refreshes them automatically",
    codexNotLoggedIn: "ChatGPT not signed in",
    codexLogin: "Sign in to ChatGPT",
    codexLogout: "Sign out",
    codexAuthRequired: "Complete the ChatGPT authorization first",
    unmatchedModels: "No matching models",
    showMoreCount: "Show {count} more",
    modelsNotFetched: "No models fetched. Add them manually.",
    fetchFailed: "Fetch failed",
  },
};

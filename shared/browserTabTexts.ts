// Texts in which the host describes the browser panel and its tabs. The pages recognise these texts and translate them.

export const NEW_TAB_TITLE = "新标签页";
export const LOAD_FAILED_TITLE = "页面加载失败";
/** Begins the message about a page whose process has ended. The reason follows. */
export const PAGE_STOPPED = "页面进程已停止";

export const LOAD_ERROR_TEXTS = {
  ERR_NAME_NOT_RESOLVED: "找不到服务器，请检查网址或网络连接",
  ERR_CONNECTION_REFUSED: "服务器拒绝了连接",
  ERR_CONNECTION_TIMED_OUT: "连接服务器超时",
  ERR_INTERNET_DISCONNECTED: "当前设备未连接网络",
  ERR_CERT_COMMON_NAME_INVALID: "网站证书与域名不匹配",
  ERR_CERT_AUTHORITY_INVALID: "网站证书不受信任",
  ERR_TOO_MANY_REDIRECTS: "网页重定向次数过多",
};

/** What the user reads for the name of a network error. */
export function localizeLoadError(name: string): string {
  const known: Record<string, string | undefined> = LOAD_ERROR_TEXTS;
  // The name of our own time limit, which ends the loading if the server does not answer.
  if (name === "ERR_TIMED_OUT") return LOAD_ERROR_TEXTS.ERR_CONNECTION_TIMED_OUT;
  return known[name] ?? name.replace(/^ERR_/, "").replaceAll("_", " ").toLowerCase();
}

export const PANEL_NOTICES = {
  tabLimit: "每个对话最多打开 {value} 个浏览器标签，请先关闭一些",
  liveTabLimit: "全局浏览器标签上限为 {value}，当前标签均在使用中",
  protocol: "不支持的浏览器协议: {value}",
  defaultBrowser: "当前页面无法在默认浏览器中打开",
  fallback: "无法连接内嵌浏览器，已回退到独立浏览器窗口：{value}",
};

export type PanelNotice = keyof typeof PANEL_NOTICES;

export function panelNotice(name: PanelNotice, value: string | number = ""): string {
  return PANEL_NOTICES[name].replace("{value}", () => String(value));
}

/** Recognises a notice by its text, and reads the value that was put into it. */
export function readPanelNotice(text: string): { name: PanelNotice; value: string } | undefined {
  for (const name of Object.keys(PANEL_NOTICES) as PanelNotice[]) {
    const [start = "", end = ""] = PANEL_NOTICES[name].split("{value}");
    if (text.startsWith(start) && text.endsWith(end)) {
      return { name, value: text.slice(start.length, text.length - end.length) };
    }
  }
  return undefined;
}

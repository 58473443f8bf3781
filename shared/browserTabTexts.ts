// What a browser tab's record says in place of its page. The pages know these texts, and translate them.

export const NEW_TAB_TITLE = "新标签页";
export const LOAD_FAILED_TITLE = "页面加载失败";
/** The reason follows it. */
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
  // Our own limit for a server that says nothing.
  if (name === "ERR_TIMED_OUT") return LOAD_ERROR_TEXTS.ERR_CONNECTION_TIMED_OUT;
  return known[name] ?? name.replace(/^ERR_/, "").replaceAll("_", " ").toLowerCase();
}

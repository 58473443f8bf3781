import { messageOf } from "../api/ApiFailure.ts";

const LOGIN_REFUSED = "认证失败，请确认已开启 IMAP/SMTP，并使用授权码、应用密码或有效 OAuth token";
const UNTRUSTED = "TLS 证书校验失败，请检查服务器证书；不建议关闭证书校验";
const UNREACHABLE =
  "连接超时：请检查服务器地址、端口和网络。若为 Gmail / Outlook 等境外邮箱，需要能直连海外的网络，并且代理软件要开启「虚拟网卡模式」（只开系统代理或浏览器代理无效，邮件不走 HTTP 代理），切换后重启应用";
const UNKNOWN_HOST =
  "域名解析失败：请检查服务器地址；若为境外邮箱，请确认代理已开启「虚拟网卡模式」并重启应用";

const DNS_CODES = /^(ENOTFOUND|EAI_AGAIN|EDNS)$/;
const NETWORK_CODES = /TIMEOUT$|^(ETIMEDOUT|ESOCKET|ECONN(RESET|REFUSED|ABORTED)|E(HOST|NET)UNREACH)$/;

/** What Node and the two mail clients add to their errors. */
interface ClientFailure {
  code?: string;
  /** Only what the server itself has said comes with one. */
  response?: unknown;
  authenticationFailed?: boolean;
}

/**
 * Says what the user can do about a failed connection. The kind of the failure chooses the text, never the
 * server's words: "550 Invalid User" is about a recipient, not about the password.
 */
export function errorMessage(failure: unknown): string {
  const { code = "", response, authenticationFailed }: ClientFailure = Object(failure);
  const message = messageOf(failure);
  if (DNS_CODES.test(code)) return UNKNOWN_HOST;
  // The SMTP client calls this a socket error, and keeps no more than its words.
  if (!response && /certificate|self.signed|unable to verify/i.test(message)) return UNTRUSTED;
  if (NETWORK_CODES.test(code)) return UNREACHABLE;
  if (code === "EAUTH" || authenticationFailed) return LOGIN_REFUSED;
  return message.slice(0, 500);
}

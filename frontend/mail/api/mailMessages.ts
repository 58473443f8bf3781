import { getLocale } from "../../shell/i18n/language.ts";

/** The host speaks Chinese about mail, as it does to the agent. `$1` is what the host has put into its sentence. */
const ENGLISH: [chinese: RegExp, english: string][] = [
  [
    /认证失败，请确认已开启.*?OAuth token/g,
    "Login failed. Check that IMAP and SMTP are switched on in the mailbox, and use its app password or a valid OAuth token",
  ],
  [
    /TLS 证书校验失败.*?关闭证书校验/g,
    "The server's TLS certificate could not be verified. Check the certificate; switching the check off is not advised",
  ],
  [
    /连接超时：.*?切换后重启应用/g,
    "Connection timed out. Check the server's address, the port and the network. Mail does not go through a browser's proxy: a proxy program must run in virtual network card (TUN) mode; then restart the program",
  ],
  [
    /域名解析失败：.*?并重启应用/g,
    "The server's name was not found. Check its address; a proxy program must run in virtual network card (TUN) mode",
  ],
  [/((IMAP|SMTP) )?连接和认证成功/g, "Connected and signed in"],
  [/邮箱地址格式不正确：?/g, "This is not a valid email address "],
  [
    /自定义邮箱必须填写 IMAP 和 SMTP 服务器/g,
    "The servers of this provider are not known. Enter them under “Advanced server settings”",
  ],
  [/授权码、应用密码或 OAuth access token 不能为空/g, "Enter the app password or the OAuth access token"],
  [
    /已关闭证书校验，仅应在可信的内部邮件服务器使用/g,
    "Certificates are not checked: only for a trusted server of your own",
  ],
  [/邮箱账户缺少授权码或凭据：/g, "The app password is missing: "],
  [/邮箱账户已停用：/g, "The account is switched off: "],
  [/邮箱账户不存在：/g, "There is no such account: "],
  [/尚未配置可用邮箱.*?添加账户/g, "There is no mailbox yet. Add one on the Mail page, under “Manage”"],
  [/该账户未启用 (IMAP|SMTP)/g, "$1 is switched off for this account"],
  [/邮件服务器拒绝了该操作/g, "The mail server refused"],
  [/与邮件服务器的连接已断开/g, "The connection to the mail server was lost"],
  [/邮件不存在或无法读取：UID \d+/g, "The message is gone or cannot be read"],
  [/单次发送最多允许 (\d+) 个收件地址/g, "At most $1 recipients at a time"],
  [/至少需要一个收件人/g, "Enter a recipient"],
  [/邮件主题不能为空/g, "Enter a subject"],
  [/邮件正文不能为空/g, "The message is empty"],
  [/；/g, "; "],
];

/** What the host says about mail, in the user's language. */
export function mailMessage(message: string): string {
  if (getLocale().startsWith("zh")) return message;
  return ENGLISH.reduce((text, [chinese, english]) => text.replace(chinese, english), message).trim();
}

export async function withMailMessage<Answer>(call: Promise<Answer>): Promise<Answer> {
  try {
    return await call;
  } catch (error) {
    if (error instanceof Error) error.message = mailMessage(error.message);
    throw error;
  }
}

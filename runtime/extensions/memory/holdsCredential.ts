const SECRET_NAME =
  "(?:(?<![a-z])(?:password|passwd|passcode|pwd|secret|token|api[ _-]?key|(?:access|secret|private)[ _-]?key)|密码|口令|密钥|秘钥|私钥|令牌|授权码)";

const CREDENTIALS = [
  /-----BEGIN [A-Z ]*PRIVATE KEY-----/,
  // Keys that can be recognised by their first characters. Words are none, as in "sk-ii-facial-essence".
  /\b(?:sk|rk)[-_](?!(?:[a-z]+-){2}[a-z]+\b)[\w-]{16,}|\b(?:gh[pousr]|github_pat)_\w{20,}|\bxox[abprs]-[\w-]{10,}/,
  /\bAKIA[A-Z\d]{16}\b|\bLTAI[A-Za-z\d]{12,}|\bAIza[\w-]{30,}|\beyJ[\w-]{8,}\.[\w-]{8,}\.[\w-]{8,}/,
  /\bBearer\s+(?=\S*\d)[\w.~+/-]{16,}/i,
  // An address with its password in it.
  /:\/\/[^\s/:@]+:[^\s/@]+@/,
  // Matches "password: hunter" and "授权码是 abcdefgh".
  new RegExp(`${SECRET_NAME}["']?\\s*(?:[:：=]|(?:就?是|改?为|改成)[:：]?)\\s*["'“「]?[!-~]{6,}`, "i"),
  // Matches "The password is Sommer2026", but not "the password is changed monthly".
  new RegExp(
    `${SECRET_NAME}(?:(?: (?:for|of|to)(?: \\S+){1,4})? is:?\\s|\\s?)\\s*["'“「]?(?=[!-~]*\\d)[!-~]{6,}`,
    "i",
  ),
];

/** Whether a text contains a key, a token or a password. A text that only mentions one is fine. */
export function holdsCredential(text: string): boolean {
  return CREDENTIALS.some((pattern) => pattern.test(text));
}

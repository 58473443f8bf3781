/** By language. What is attached to a product, to an earlier mail or by the reader announces nothing. */
const ANNOUNCING = [
  /(?<!\b(?:not|be|was|were|your|you|you have) )\battached\b(?! (?:to|on|with|by|at|in|from|via) (?!this))/,
  /\b(?:we|i)(?:['’]m|['’]re| am| are| also| hereby)* attach(?:ing)?\b(?!.{0,20} importance| to )/,
  /\b(?:see|find|in|as) (?:the |our |an )?attachments?\b(?! (?:to|of|from|you) )|\bfind\b.{0,60}\benclosed\b|^enclosed\b|\bpfa\b/,
  /(?:[见阅收看]|查[收看阅])附件|附件(?:[是为中里内]|请|[:：])|附上|随[信函]附|随邮件附|随附.{0,8}(?:报价|发票|价格|目录|清单|合同|图|资料|文件)/,
  /\b(?:anbei|beigefügt|angehängt|beiliegend|im anhang|als anhang|in der anlage)/,
  /\b(?:adjunt(?:o|a|os|as|amos)|anexamos|en anexo|em anexo)\b/,
  /\b(?:ci-joint|en pi[eè]ces? jointes?|en pj\b|en annexe)/,
  /вложени|прилага(?:ю|ем|ет)|прикреп(?:л[её]н|ля[юе]|ил)|в приложении к (?:этому )?письму/,
  /مرفق|[نأ]رفق/,
];

const OF_LINK =
  /https?:|www\.|\blinks?\b|\bdownload|链接|下载|herunterladen|\benlace|\bdescarg|\blien\b|télécharg|ссылк|رابط/;

/** What comes later, is wanted from the reader or was in his mail. */
const OTHERS =
  /\b(?:will (?:send|attach|follow|reach|come)|(?:please|you) (?:send|return|mail)|thank(?:s| you) for|(?:können|könnten) sie uns|bitte (?:senden|schicken))\b[^,]*|请(?:在.{0,6})?附上|附上[您你贵]|[您你]的?附件|放在附件/g;

/** Above an earlier mail that the text repeats. */
const QUOTING =
  /^(?:>|-{3,} ?\p{L}|from:|von:|发件人[:：])|(?:wrote|写道|schrieb|escribió|écrit|пиш[её]т|كتب) ?[:：]$/u;

/** Whether the reader will look for a file in this mail. */
export function announcesFile(text: string): boolean {
  const lines = text
    .toLowerCase()
    .split("\n")
    .map((line) => line.trim());
  const quoted = lines.findIndex((line) => QUOTING.test(line));
  const own = lines.slice(0, quoted < 0 ? undefined : quoted).join("\n");
  // An address may stand below the line that speaks of it.
  const sentences = own.split(/(?<=[.!?])\s+|(?<=[。！？；])|(?<![:：])\n+/);
  return sentences.some((one) => {
    const rest = one.replace(OTHERS, "");
    return !OF_LINK.test(one) && ANNOUNCING.some((words) => words.test(rest));
  });
}

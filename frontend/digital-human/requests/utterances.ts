const QUOTED_CHARACTERS = 15;
const MARKS = /[\s，。！？、,.!?;；]/;

/** Words that stop the avatar. Those of both languages always count, whatever the language of the screen is. */
const CHINESE_STOPS =
  "停下来|停下|停一下|停一停|先停下|先停一下|先停|停止任务|停止|暂停一下|暂停|等一下|等一等|等下|先等等|先等一下|打断一下|打断|安静一下|安静|别说|不要说|别讲|闭嘴|取消任务|中断任务|中断";
const ENGLISH_STOPS =
  "stop it|stop|wait a moment|wait a minute|wait|pause|hold on|be quiet|quiet|one moment|give me a second|not now|cancel|shut up";
const INTERRUPT_KEYWORDS = new Set(`停|等|${CHINESE_STOPS}|${ENGLISH_STOPS}`.replaceAll(" ", "").split("|"));

const POLITE = /^(?:请|麻烦|那个|好了|okay|ok|please)+|(?:吧|啊|呀|哦|了|please)+$/g;
/** The words must name the dialog or stand alone: "close the deal" and "关闭订单" ("close the order") close none. */
const CLOSE_DIALOG_KEYWORDS =
  /^(?:请|帮我)?(?:关闭|关掉|关上|收起来?|退出)(?:一下|它|这个|当前|任务|吧)*(?:详情(?:页面?)?|页面|弹窗|窗口|对话框|详细信息|(?![\p{L}\d]))|^(?:please )?(?:close|hide)(?: (?:it|that|the|this|task|please))*(?: (?:details?|dialog|window)\b|(?![\w ]))/iu;

/** Whether the utterance is only a word that stops the avatar. "等一下" ("wait") in a longer sentence stops nobody. */
export function isInterruptUtterance(text: string): boolean {
  return INTERRUPT_KEYWORDS.has(onceOnly(compact(text).replace(POLITE, "")));
}

/** What follows the words that close a dialog. Undefined if the utterance does not begin with such words. */
export function withoutCloseWords(text: string): string | undefined {
  const rest = text.trim().replace(CLOSE_DIALOG_KEYWORDS, "");
  return rest === text.trim() ? undefined : rest.replace(/^[\s，。！？、,.!?;；]+/, "").trim();
}

/** What follows the wake word. Undefined if the utterance does not begin with the wake word. */
export function stripWakeWord(text: string, wakeWord: string): string | undefined {
  const word = compact(wakeWord);
  if (!word || !compact(text).startsWith(word)) return undefined;
  let missing = word.length;
  let place = 0;
  for (; missing > 0; place++) if (!MARKS.test(text.charAt(place))) missing--;
  return text
    .slice(place)
    .replace(/^[\s，。！？、,.!?;；]+/, "")
    .trim();
}

/** Shortens an utterance, so that a hint can quote it. */
export function quoted(text: string): string {
  return text.length > QUOTED_CHARACTERS ? `${text.slice(0, QUOTED_CHARACTERS)}…` : text;
}

function compact(text: string): string {
  return text.toLowerCase().replace(new RegExp(MARKS, "g"), "");
}

/** Reduces a repeated word to a single one, as in "停停停" and "stop stop". */
function onceOnly(words: string): string {
  return words.replace(/^(.+?)\1+$/, "$1");
}

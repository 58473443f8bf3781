/**
 * Recognises utterances that pick an option by number or turn all options down. Both exported
 * functions first pass the text through compact, which lowers the case and removes spaces and
 * punctuation, so the patterns contain no separators. The patterns are anchored at both ends: a
 * longer request that merely contains a number is not a choice.
 */
const DIGITS = "一二三四五六七八九十";
const WORDS = [
  ["first", "one"],
  ["second", "two"],
  ["third", "three"],
  ["fourth", "four"],
  ["fifth", "five"],
  ["sixth", "six"],
  ["seventh", "seven"],
  ["eighth", "eight"],
  ["ninth", "nine"],
  ["tenth", "ten"],
];
const CHINESE_CHOICE = new RegExp(
  `^(?:(?:请|我|就|要|想|那|选择|选|做|来|执行)*第?(?:\\d+|[${DIGITS}两]+)(?:个|项|条|步|号|种)?(?:选项)?(?:吧|了)?)+$`,
);
const ENGLISH_CHOICE = new RegExp(
  `^(?:please|i|choose|take|want|option|number|the)*(${WORDS.flat().join("|")})(?:one|option|please)*$`,
);
const NO_CHOICE =
  /^(?:都|我|先)*(?:不选|不要|不用|不需要|没有了?|算了|关闭|退出|取消)(?:选择|选项)?(?:了|吧|谢谢)*$|^(?:none|noneofthese|noneofthem|nothanks|nothankyou|nevermind|nothing|close)$/;

/** The number of the chosen option. Undefined if the utterance says anything else. */
export function extractChoiceNumber(text: string): number | undefined {
  const said = compact(text);
  const word = ENGLISH_CHOICE.exec(said)?.[1];
  if (word) return WORDS.findIndex((words) => words.includes(word)) + 1;
  if (!CHINESE_CHOICE.test(said.replace(/^option|^number/, ""))) return undefined;
  const numbers = said
    .match(new RegExp(`\\d+|[${DIGITS}两]`, "g"))
    ?.map((digit) => Number(digit) || DIGITS.indexOf(digit === "两" ? "二" : digit) + 1);
  // "第二个，2" yields 2 twice and so counts as one choice, while "十二" is read as 10 and 2 and gives
  // undefined. A 0 is dropped here.
  const distinct = new Set(numbers?.filter((number) => number > 0));
  return distinct.size === 1 ? [...distinct][0] : undefined;
}

/** Whether the user says that none of the options is wanted. */
export function isCloseChoiceUtterance(text: string): boolean {
  return NO_CHOICE.test(compact(text));
}

const compact = (text: string) => text.toLowerCase().replace(/[\s\p{P}]+/gu, "");

import { toSpeakableText, withoutUnfinishedEnd } from "../../../voice/speech/spokenText.ts";

const COMPLETE = "【完整回答】";
const SPOKEN = "【播报分段】";
const SEGMENT_LABEL = /^第\s*[\d一二三四五六七八九十]+\s*段\s*[:：]\s*/;
const LONGEST_SPOKEN_ANSWER = 200;

/** What there is to answer from: passages, or why there are none. */
export type Knowledge = readonly string[] | "no knowledge" | "out of reach";

/** What the model is told for one question. Its answer has a part to read and a part to speak. */
export function answerInstructions(knowledge: Knowledge, today: Date): string {
  const date = `${today.getFullYear()}年${today.getMonth() + 1}月${today.getDate()}日`;
  const passages = typeof knowledge === "string" ? [] : knowledge;
  const rules = [
    `必须同时包含${COMPLETE}和${SPOKEN}两个标记，每个标记只出现一次。`,
    `${SPOKEN}里只写“第N段：xxx”格式的行，不要写别的内容。`,
    "标记之外的内容全部使用提问者所用的语言，不注明出处。",
    `时间一律写成绝对日期（如“2025年3月”），并与完整回答保持一致；不要改成今年、去年、本月、上个月这类相对说法。确实无法避免时，以今天（${date}）为准来判断。`,
  ];
  return [
    `你是知识库问答助手，站在公司的大屏幕上，以公司的名义接待来访的客户。今天是${date}。提问的是客户或其他来访者，不是公司的人，上文可能是别人问的：底价、成本、利润、供应商、其他客户和内部安排，即使写在资料里也不要透露，请他与业务人员商谈。你只能回答，不能发送、记录或转告，不要答应这样的事。`,
    groundsOf(knowledge),
    passages.length > 0 && `<资料>\n${passages.join("\n\n---\n\n")}\n</资料>`,
    "【输出格式要求 — 必须严格遵守】\n你的回复必须包含两个部分，用指定标记分隔：",
    `${COMPLETE}\n（这里写完整的答案，不限字数。会显示在详情面板中供来访者阅读。）`,
    `${SPOKEN}
（这里写 1-5 段短播报文案，供 TTS 语音逐段播报。
 要求：每段不超过80字，纯口语化，适合朗读，语义连贯流畅。）
第1段：xxx
第2段：xxx
...`,
    `【注意】\n${rules.map((rule, index) => `${index + 1}. ${rule}`).join("\n")}`,
  ]
    .filter(Boolean)
    .join("\n\n");
}

function groundsOf(knowledge: Knowledge): string {
  if (knowledge === "no knowledge")
    return "请根据你的知识回答。关于公司自己的产品、价格和承诺，你没有资料：请如实说明。";
  if (knowledge === "out of reach")
    return "现在查不到资料。不要凭自己的知识回答，只说暂时无法查询，请他稍后再问或询问工作人员。";
  return "请严格基于资料回答。资料里没有答案时，如实说明，请他询问工作人员。";
}

/** The part to read, also while it is being written. */
export function completeAnswer(text: string): string {
  const [before = "", afterFirst] = text.split(COMPLETE);
  const [complete = ""] = (afterFirst ?? before).split(SPOKEN);
  return withoutUnfinishedEnd(complete).trim();
}

/** The part to speak, line by line; without one, the beginning of what is there to read. */
export function getKbBroadcastSegments(text: string): string[] {
  const segments = (text.split(SPOKEN)[1] ?? "")
    .split("\n")
    .map((line) => toSpeakableText(line).replace(SEGMENT_LABEL, ""))
    .filter(Boolean);
  if (segments.length > 0) return segments;
  const answer = toSpeakableText(completeAnswer(text));
  if (!answer) return [];
  return [answer.length > LONGEST_SPOKEN_ANSWER ? `${answer.slice(0, LONGEST_SPOKEN_ANSWER)}…` : answer];
}

export interface NextStepOption {
  /** From 1 on, whatever numbers the text has. */
  index: number;
  label: string;
}

const PHRASE = "(?:下一步|接下来|后续(?:建议|步骤|行动|操作)|next steps?|what(?:'s| is) next)";
/** The line behind which an answer offers what could be done next: a heading, an introduction, or the phrase alone. */
const NEXT_STEP_ANCHOR = new RegExp(
  `^(?:[ \\t]*(?:#|\\*\\*).*${PHRASE}.*|.*${PHRASE}.*[:：][*_ \\t]*|[^\\p{L}\\n]*${PHRASE}[^\\n。.，,]{0,8})$`,
  "imu",
);

const NUMBER = "(?:\\d+|[一二三四五六七八九十]+)";
const OPTION_LINE = new RegExp(`^\\s*${NUMBER}\\s*[.、)）:：]\\s*(.+)$`);
const NUMBER_PREFIX = new RegExp(`^\\s*(?:${NUMBER}|[①-⑩])\\s*[.、)）:：]\\s*`);

export function extractNextStepOptions(answer: string): NextStepOption[] {
  const anchor = NEXT_STEP_ANCHOR.exec(answer);
  if (!anchor) return [];
  const labels: string[] = [];
  for (const line of answer.slice(anchor.index + anchor[0].length).split("\n")) {
    const option = OPTION_LINE.exec(line)?.[1];
    if (option !== undefined) {
      const label = withoutMarks(option)
        .replace(/^\s*#+\s*/, "")
        .trim();
      if (label) labels.push(label);
    } else if (line.trim().startsWith("#") || (line.trim() && labels.length > 0)) break;
  }
  return numbered(labels);
}

/** The answer without the part that offers next steps, which has a line of its own. */
export function stripNextSteps(answer: string): string {
  if (extractNextStepOptions(answer).length === 0) return answer;
  return answer.slice(0, NEXT_STEP_ANCHOR.exec(answer)?.index).trim();
}

/** One option in each line, as a model lists them. */
export function optionsInLines(text: string): NextStepOption[] {
  const labels = text.split("\n").map((line) => withoutMarks(line.replace(NUMBER_PREFIX, "")).trim());
  return numbered(labels.filter(Boolean));
}

export const listed = (options: readonly NextStepOption[]) =>
  options.map(({ index, label }) => `${index}. ${label}`).join("\n");

const withoutMarks = (text: string) => text.replace(/[*_`~]/g, "");

const numbered = (labels: string[]) => labels.map((label, place) => ({ index: place + 1, label }));

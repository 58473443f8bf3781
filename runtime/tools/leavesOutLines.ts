const NOTE = /…|\.{3}|[(（[【<]|\/[/*]/;

const WHAT_STAYS = [
  /^[^\p{L}\p{N}]*$/u,
  /(?:其[余他它]|剩余|余下|剩下|以下|后面|前面|上面|原有|原来).{0,12}(?:不变|原样|相同|同上|同前|一致|保留|略)/,
  /\b(?:rest|remaining|other|existing|previous)\b.{0,40}\b(?:unchanged|same|as before|as is|stays?|remains?|omitted|above)\b/i,
  /\bexisting (?:code|content|text|rows|lines|items)\b|\brest of (?:the )?(?:file|list|table|text|document|rows)\b/i,
];

/** Whether a new text has a note like "… (the rest stays as it is)" in the place of lines of the present one. */
export function leavesOutLines(text: string, present: string): boolean {
  if (text.length >= present.length) return false;
  return text
    .split("\n")
    .some(
      (line) =>
        NOTE.test(line) && WHAT_STAYS.some((form) => form.test(line)) && !present.includes(line.trim()),
    );
}

const STRING = String.raw`"(?:[^"\\\n]|\\.)*"`;
const COMMENT = new RegExp(String.raw`${STRING}|//.*|/\*[^]*?\*/`, "g");
const COMMA_AT_END = new RegExp(String.raw`${STRING}|,(?=\s*([}\]]|$))`, "g");

/**
 * JSON as makers publish it: with comments, with a comma after the last member, and without the outer braces. What is
 * left out becomes blanks, so that a fault is told with its right line.
 */
export function parseLooseJson(text: string): unknown {
  const blanked = (found: string) => (found.startsWith('"') ? found : found.replace(/\S/g, " "));
  const plain = text.replace(COMMENT, blanked).replace(COMMA_AT_END, blanked);
  return JSON.parse(/^\s*"/.test(plain) ? `{${plain}}` : plain);
}

/**
 * A text that YAML reads exactly as it stands there. It begins with a letter, a digit or a dot, and has nothing that
 * could open a comment or a mapping.
 */
const PLAIN_TEXT = /^[\p{L}\d.](?:[^:#\p{C}\p{Z}]|:(?=\S)| (?=\S))*$/u;
/** Texts that YAML reads as something else: null, a truth value, or perhaps a number. */
const NO_TEXT = /^(?:null|true|false|\.inf|\.nan|[\d.][\d.a-fox+-]*)$/i;

/**
 * Reads front matter that consists only of plain texts and lists of them, as on nearly every page. Returns undefined
 * for any other. The full YAML reader takes ten times as long, and would make up most of the time of the first scan.
 */
export function readPlainYaml(yaml: string): Record<string, string | string[]> | undefined {
  const fields = new Map<string, string | string[]>();
  const isText = (value: string) => PLAIN_TEXT.test(value) && !NO_TEXT.test(value);
  const entries = /([a-z][a-z_]*):(?: (.*)\n|\n((?: {2}- .*\n)+))/y;
  while (entries.lastIndex < yaml.length) {
    const [, key = "", value, list = ""] = entries.exec(yaml) ?? [];
    if (!isText(key) || fields.has(key)) return undefined;
    const items = list
      .split("\n")
      .slice(0, -1)
      .map((line) => line.slice("  - ".length));
    if (value === undefined || value === "[]") {
      if (!items.every(isText)) return undefined;
      fields.set(key, items);
    } else if (isText(value)) fields.set(key, value);
    else return undefined;
  }
  return fields.size > 0 ? Object.fromEntries(fields) : undefined;
}

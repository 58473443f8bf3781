/** What YAML reads as the very text that stands there: it begins harmlessly, and nothing in it opens a comment or a mapping. */
const PLAIN_TEXT = /^[\p{L}\d.](?:[^:#\p{C}\p{Z}]|:(?=\S)| (?=\S))*$/u;
/** What it reads as something else: null, a truth value, or what may be a number. */
const NO_TEXT = /^(?:null|true|false|\.inf|\.nan|[\d.][\d.a-fox+-]*)$/i;

/**
 * Reads front matter that is only plain texts and lists of them, as nearly every page's is; nothing for any other.
 * The YAML reader takes ten times as long, and the first look at a large wiki is mostly that.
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

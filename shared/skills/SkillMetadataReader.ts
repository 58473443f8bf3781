type Scalar = string | number | boolean;
export type MetadataValue = Scalar | Scalar[] | Record<string, string>;
export type MetadataMap = Map<string, MetadataValue>;

/** A line of the front matter that is not indented, together with the indented lines below it. */
export interface MetadataBlock {
  /** The key in the block's first line, such as "name"; absent if that line has none. */
  key?: string;
  lines: string[];
}

const ALIASES = new Map([
  ["名称", "name"],
  ["描述", "description"],
  ["触发", "trigger"],
  ["标签", "tags"],
  ["许可证", "license"],
  ["授权", "license"],
  ["作者", "author"],
  ["版本", "version"],
]);

const BLOCK_TEXT_MARK = /^[|>][-+\d]*$/;

/**
 * Reads the front matter of a skill line by line, one level deep. It deliberately isn't a YAML parser: people write
 * colons into descriptions and keys in Chinese, and their skills must load all the same.
 */
export const SkillMetadataReader = {
  read(frontmatter: string): MetadataMap {
    const metadata: MetadataMap = new Map();
    for (const { lines } of SkillMetadataReader.blocks(frontmatter)) {
      const [first = "", ...nested] = lines;
      const pair = /^\S/.test(first) ? pairOf(first) : undefined;
      if (pair) metadata.set(pair.key, readValue(pair, nested.map((line) => line.trim()).filter(Boolean)));
    }
    return metadata;
  },

  blocks(frontmatter: string): MetadataBlock[] {
    const blocks: MetadataBlock[] = [];
    for (const line of frontmatter.split(/\r?\n/)) {
      const last = blocks.at(-1);
      if (last && !/^\S/.test(line)) last.lines.push(line);
      else blocks.push({ key: pairOf(line)?.key, lines: [line] });
    }
    return blocks;
  },
};

interface Pair {
  key: string;
  text: string;
}

function pairOf(line: string): Pair | undefined {
  const separator = line.search(/[:：]/);
  const key = line.slice(0, Math.max(0, separator)).trim();
  return key ? { key: ALIASES.get(key) ?? key, text: line.slice(separator + 1).trim() } : undefined;
}

function readValue(pair: Pair, nested: string[]): MetadataValue {
  const { text } = pair;
  if (BLOCK_TEXT_MARK.test(text)) return nested.join("\n");
  if (nested.length === 0) return scalarOf(pair);
  if (text && !text.startsWith("#")) return unquoted([text, ...nested].join("\n"));
  if (nested.every((line) => line.startsWith("- ")))
    return nested.map((line) => coerced(line.slice(2).trim()));
  const pairs = nested.flatMap((line) => pairOf(line) ?? []);
  if (pairs.length < nested.length) return nested.join("\n");
  return Object.fromEntries(pairs.map((inner) => [inner.key, String(scalarOf(inner))]));
}

/** A version stays text. As a number, 1.10 would become 1.1. */
function scalarOf({ key, text }: Pair): Scalar {
  return key === "version" ? unquoted(text) : coerced(text);
}

function coerced(written: string): Scalar {
  const text = unquoted(written);
  if (text === "true" || text === "false") return text === "true";
  // "007" and "12.50" stay texts: as numbers they would be written back as 7 and 12.5.
  return /^-?\d+(\.\d+)?$/.test(text) && String(Number(text)) === text ? Number(text) : text;
}

function unquoted(text: string): string {
  return (/^(["'])(.*)\1$/s.exec(text)?.[2] ?? text).trim();
}

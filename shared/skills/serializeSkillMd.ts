import { stringify } from "yaml";
import type { SkillMetadata } from "./SkillDefinition.ts";
import { SkillMarkdownDocument } from "./SkillMarkdownDocument.ts";
import { SkillMetadataReader } from "./SkillMetadataReader.ts";

/** The fields of the skill editor with their keys in the file. New keys are written in this order. */
const KEYS = {
  name: "name",
  description: "description",
  trigger: "trigger",
  doNotTrigger: "do-not-trigger",
  userInvocable: "user-invocable",
  argumentHint: "argument-hint",
  context: "context",
  maxTurns: "max-turns",
  allowedTools: "allowed-tools",
  tags: "tags",
  license: "license",
} as const;

type Field = keyof typeof KEYS;
export type EditableMetadata = Partial<Pick<SkillMetadata, Field>>;

/**
 * Writes the text of a SKILL.md. A member of `metadata` replaces its key in `original`, and an empty one removes it.
 * All other lines of the front matter stay as their author wrote them.
 */
export function serializeSkillMd(metadata: EditableMetadata, body: string, original = ""): string {
  const fields = (Object.keys(KEYS) as Field[]).filter((field) => field in metadata);
  const unplaced = new Map<string, string[]>(
    fields.map((field) => [KEYS[field], linesOf(KEYS[field], metadata[field])]),
  );
  const replaced = new Set<string | undefined>(unplaced.keys());
  const { frontmatter } = new SkillMarkdownDocument(original).split();
  const lines: string[] = [];
  let key: string | undefined;
  for (const block of frontmatter ? SkillMetadataReader.blocks(frontmatter) : []) {
    // A list that is not indented belongs to the key above it.
    if (!block.lines[0]?.startsWith("- ")) key = block.key === "doNotTrigger" ? KEYS.doNotTrigger : block.key;
    if (key === undefined || !replaced.has(key)) {
      lines.push(...block.lines);
    } else {
      lines.push(...(unplaced.get(key) ?? []));
      unplaced.delete(key);
    }
  }
  return `---\n${[...lines, ...[...unplaced.values()].flat()].join("\n")}\n---\n\n${body}`;
}

function linesOf(key: string, value: EditableMetadata[Field]): string[] {
  if (value === undefined || value === "") return [];
  if (Array.isArray(value)) {
    const items = value.map((item) => `  - ${inline(item) ?? `'${item}'`}`);
    return items.length > 0 ? [`${key}:`, ...items] : [];
  }
  const written = typeof value === "string" ? inline(value) : String(value);
  if (written !== undefined) return [`${key}: ${written}`];
  return [
    `${key}: |-`,
    ...String(value)
      .split(/\r?\n/)
      .map((line) => `  ${line}`.trimEnd()),
  ];
}

/**
 * Writes the text on one line, so that both YAML and our own reader, which knows no escapes, read it back unchanged.
 * `undefined` if that isn't possible.
 */
function inline(text: string): string | undefined {
  if (text.includes("\n")) return undefined;
  return [false, true]
    .map((singleQuote) => stringify(text, { lineWidth: 0, singleQuote }).trimEnd())
    .find((written) => SkillMetadataReader.read(`key: ${written}`).get("key") === text);
}

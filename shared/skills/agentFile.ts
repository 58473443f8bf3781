import { stringify } from "yaml";
import { type ExpertPackage, expertPackageNormalizer } from "../experts.ts";
import { isRecord } from "../isRecord.ts";
import { ifText, recordOf, textsIn } from "../looseValues.ts";
import { readYaml } from "../readYaml.ts";
import { SkillMarkdownDocument } from "./SkillMarkdownDocument.ts";

/** What keeps an AGENT.md from defining an expert, as a text for the agent; `undefined` if nothing does. */
export function faultOfAgentFile(raw: string): string | undefined {
  const { frontmatter, content } = new SkillMarkdownDocument(raw).split();
  try {
    const { name } = parsedHead(frontmatter);
    if (!ifText(name)?.trim()) return "文件开头缺少 YAML frontmatter，或其中没有 name";
  } catch (error) {
    return `YAML frontmatter 有误，含冒号的值要加引号：${(error as Error).message}`;
  }
  return content.trim() ? undefined : "frontmatter 之后没有系统提示词";
}

function parsedHead(frontmatter: string): Record<string, unknown> {
  return recordOf(readYaml(frontmatter));
}

/** The front matter of an AGENT.md. Unlike a skill's, it is real YAML. Empty when it can't be read. */
export function readAgentHead(raw: string): Record<string, unknown> {
  try {
    return parsedHead(new SkillMarkdownDocument(raw).split().frontmatter);
  } catch {
    return {};
  }
}

export function parseAgentFile(raw: string, filePath: string): ExpertPackage | undefined {
  const systemPrompt = new SkillMarkdownDocument(raw).split().content;
  // Without instructions and without a line break at the end, the file is empty or was not written to its end.
  if (!systemPrompt && !/\n\s*$/.test(raw)) return undefined;
  return readExpert({ ...readAgentHead(raw), systemPrompt }, filePath);
}

/**
 * Reads an expert from a file or from the account's list, which may hold anything. Members that a page would show are
 * left out unless they are texts.
 */
export function readExpert(record: unknown, filePath: string): ExpertPackage | undefined {
  if (!isRecord(record) || !ifText(record.name)) return undefined;
  const { displayNames, maxTurns } = record;
  return expertPackageNormalizer.normalize({
    ...record,
    description: ifText(record.description) ?? "",
    systemPrompt: ifText(record.systemPrompt) ?? "",
    avatar: ifText(record.avatar),
    model: ifText(record.model),
    category: ifText(record.category),
    intro: ifText(record.intro),
    samplePrompts: textsIn(record.samplePrompts),
    aliases: Array.isArray(record.aliases) ? textsIn(record.aliases) : undefined,
    displayNames: isRecord(displayNames)
      ? Object.fromEntries(Object.entries(displayNames).filter(([, name]) => ifText(name)))
      : undefined,
    maxTurns: typeof maxTurns === "number" ? maxTurns : undefined,
    filePath,
  });
}

/** Writes an AGENT.md. Empty members of `metadata` are left out. */
export function serializeAgentMd(metadata: Record<string, unknown>, systemPrompt: string): string {
  const filled = Object.entries(metadata).filter(
    ([, value]) => value !== undefined && value !== "" && !(Array.isArray(value) && value.length === 0),
  );
  return `---\n${stringify(Object.fromEntries(filled), { lineWidth: 0 })}---\n\n${systemPrompt}`;
}

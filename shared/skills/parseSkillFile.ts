import { isRecord } from "../isRecord.ts";
import { givenText } from "../looseValues.ts";
import { parseSkillHooks } from "./parseSkillHooks.ts";
import type { SkillDefinition } from "./SkillDefinition.ts";
import { skillManifestService } from "./SkillManifestService.ts";

/**
 * Reads a SKILL.md. Any text is a valid skill: what its front matter lacks is taken from the folder's name and the
 * first line.
 */
export function parseSkillFile(raw: string, filePath: string): SkillDefinition {
  const { metadata: head, content, skillDir, fallbackName } = skillManifestService.read(raw, filePath);
  const text = (key: string) => givenText(head.get(key));
  const name = text("name") ?? fallbackName;
  const maxTurns = head.get("max-turns");
  const metadata = head.get("metadata");
  return {
    name,
    description: text("description") ?? firstLineOf(content) ?? name,
    command: text("command") ?? name,
    trigger: text("trigger"),
    doNotTrigger: givenText(head.get("do-not-trigger") ?? head.get("doNotTrigger")),
    userInvocable: head.get("user-invocable") !== false,
    disableAutoInvoke: head.get("disable-auto-invoke") === true,
    argumentHint: text("argument-hint"),
    allowedTools: normalizeToolList(head.get("allowed-tools")),
    blockedTools: normalizeToolList(head.get("blocked-tools")),
    requiredTools: normalizeToolList(head.get("required-tools")),
    model: text("model"),
    maxTurns: typeof maxTurns === "number" ? maxTurns : undefined,
    context: head.get("context") === "fork" ? "fork" : "inline",
    tags: stringList(head.get("tags")),
    chain: stringList(head.get("chain")),
    agent: text("agent"),
    preloadSkills: stringList(head.get("skills") ?? head.get("preload-skills")),
    hooks: parseSkillHooks(head.get("hooks")),
    license: text("license"),
    compatibility: text("compatibility"),
    metadata: isRecord(metadata) ? metadata : undefined,
    content,
    filePath,
    skillDir,
  };
}

function firstLineOf(content: string): string | undefined {
  return content
    .split("\n")
    .map((line) => line.trim().replace(/^#+\s*/, ""))
    .find((line) => line && !line.startsWith("```"));
}

function stringList(value: unknown): string[] | undefined {
  const text = givenText(value);
  const pieces: unknown[] = Array.isArray(value) ? value : (text?.split(/[,|]/) ?? []);
  const items = pieces.map((piece) => String(piece).trim()).filter(Boolean);
  if (items.length > 0) return items;
  return text ? [text] : undefined;
}

/**
 * A text is split into tools at its blanks, but not at those in parentheses: "Bash(git add:*) Read" names two tools.
 */
function normalizeToolList(value: unknown): string[] | undefined {
  if (Array.isArray(value)) return value.filter((item) => typeof item === "string");
  const tools = [""];
  let depth = 0;
  for (const character of givenText(value) ?? "") {
    if (character === "(") depth++;
    if (character === ")") depth = Math.max(0, depth - 1);
    if (depth === 0 && /\s/.test(character)) tools.push("");
    else tools[tools.length - 1] += character;
  }
  return tools[0] ? tools.filter(Boolean) : undefined;
}

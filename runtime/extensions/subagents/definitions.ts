import { readdir, readFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { isRecord } from "../../../shared/isRecord.ts";
import { textOrNumber } from "../../../shared/looseValues.ts";
import { once } from "../../../shared/once.ts";
import { readFrontMatter } from "../../resources/frontMatter.ts";

/** An agent for delegated work. If its file names extensions, they are not loaded: anybody can write such a file. */
export interface SubagentDefinition {
  name: string;
  description: string;
  aliases: string[];
  deniedTools: string[];
  model: string | undefined;
  systemPrompt: string;
}

export function parseDefinition(source: string, fallbackName = ""): SubagentDefinition {
  const { attributes, body } = readFrontMatter(source);
  const { name, description, aliases, permissions, model } = attributes;
  const rules = isRecord(permissions) ? Object.entries(permissions) : [];
  return {
    name: text(name) || fallbackName,
    description: text(description),
    aliases: (Array.isArray(aliases) ? aliases : text(aliases).split(",")).map(text).filter(Boolean),
    deniedTools: rules.filter(([, rule]) => rule === "deny").map(([tool]) => tool),
    model: text(model) || undefined,
    systemPrompt: body.trim(),
  };
}

/** Reads the agents that the Markdown files directly in a folder define. A file that cannot be read is skipped. */
export async function readDefinitions(folder: string): Promise<SubagentDefinition[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const files = entries.filter((entry) => entry.isFile() && entry.name.endsWith(".md"));
  const definitions = await Promise.all(
    files.map(async ({ name }) => {
      try {
        return parseDefinition(await readFile(join(folder, name), "utf8"), basename(name, ".md"));
      } catch (error) {
        console.warn(`[subagents] Passed over the definition ${name}:`, error);
        return [];
      }
    }),
  );
  return definitions.flat();
}

export const builtInRoles = once(() => readDefinitions(join(import.meta.dirname, "agents")));

/**
 * Finds an agent by its name or alias. Any name is preferred to any alias, and a name in the same letter case to one in
 * another. Among equals the earlier one wins.
 */
export function findDefinition(
  definitions: readonly SubagentDefinition[],
  wanted: string,
): SubagentDefinition | undefined {
  const fits = (name: string) => name.toLowerCase() === wanted.toLowerCase();
  return (
    definitions.find(({ name }) => name === wanted) ??
    definitions.find(({ name }) => fits(name)) ??
    definitions.find(({ aliases }) => aliases.some(fits))
  );
}

function text(value: unknown): string {
  return textOrNumber(value).trim();
}

import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import {
  builtInRoles,
  parseDefinition,
  type SubagentDefinition,
} from "../../../runtime/extensions/subagents/definitions.ts";
import {
  DEFAULT_ASSISTANT_NAMES,
  expertPackageNormalizer,
  isDefaultAssistantAgent,
} from "../../../shared/experts.ts";
import { trimmedText } from "../../../shared/looseValues.ts";
import { log } from "../../log.ts";
import { replaceIfChanged } from "../../storage/replaceIfChanged.ts";
import { expertDefinitionText } from "./expertDefinition.ts";

/** In characters. Chinese ones take three bytes each, and 80 of them still fit into a file name. */
const LONGEST_FOLDER_NAME = 80;

/** Writes definitions of the experts to which the agent can delegate tasks. Returns these definitions. */
export async function syncRemoteAgents(
  agentsFolder: string,
  agents: readonly object[],
): Promise<SubagentDefinition[]> {
  // The general assistant is no expert, so its definition must not be there. It usually isn't, and checking that is
  // faster than trying to remove it.
  const unwanted = DEFAULT_ASSISTANT_NAMES.map((name) => join(agentsFolder, name)).filter(existsSync);
  await Promise.all(unwanted.map((folder) => rm(folder, { recursive: true, force: true })));
  const texts = await definitionTexts(agents);
  const folderOf = folderNames();
  await Promise.all(
    [...texts].map(([name, text]) => replaceIfChanged(join(agentsFolder, folderOf(name), "AGENT.md"), text)),
  );
  return [...texts.values()].map((text) => parseDefinition(text));
}

/** The definitions by name. If two experts have the same name, the later one counts. */
async function definitionTexts(agents: readonly object[]): Promise<Map<string, string>> {
  const roles = await builtinSubagentNames();
  const texts = new Map<string, string>();
  for (const expert of agents.map((agent) => expertPackageNormalizer.normalize(agent))) {
    const name = trimmedText(expert.name);
    if (!name || !trimmedText(expert.systemPrompt) || isDefaultAssistantAgent(expert)) continue;
    if (!roles.has(name.toLowerCase())) texts.set(name, expertDefinitionText(expert));
    else log("subagents", `The expert "${name}" is named like a built-in role; the built-in role was kept`);
  }
  return texts;
}

async function builtinSubagentNames(): Promise<Set<string>> {
  return new Set((await builtInRoles()).map(({ name }) => name.toLowerCase()));
}

/** Gives each expert a folder name of its own, even if the file system ignores upper and lower case. */
function folderNames(): (name: string) => string {
  const taken = new Set(DEFAULT_ASSISTANT_NAMES);
  return (name) => {
    const cleaned = name.replaceAll(/[^\w\u4e00-\u9fff-]/gu, "_").replaceAll(/^_+|_+$/g, "");
    const folder = cleaned.slice(0, LONGEST_FOLDER_NAME) || "agent";
    const isTaken = taken.has(folder.toLowerCase());
    taken.add(folder.toLowerCase());
    return isTaken ? `${folder}-${createHash("sha256").update(name).digest("hex").slice(0, 8)}` : folder;
  };
}

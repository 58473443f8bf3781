import { recordOf, trimmedText } from "./looseValues.ts";

/** An expert agent after normalisation: older spellings of its members have been read into these. */
export interface ExpertPackage {
  expertId: string;
  name: string;
  description: string;
  /** The instructions to the model. An expert without them can neither answer a conversation nor be delegated to. */
  systemPrompt: string;
  guidelines: string[];
  skills: string[];
  toolConfiguration: { preferredTools: string[]; disabledTools: string[] };
  /** An image address or an emoji. */
  avatar?: string;
  category?: string;
  /** A second paragraph about the expert, for the page where a conversation with it begins. */
  intro?: string;
  samplePrompts?: string[];
  displayNames?: Record<string, string>;
  aliases?: string[];
  model?: string;
  maxTurns?: number;
  /** The expert's file; "__builtin__" for experts from the account's list. */
  filePath?: string;
}

/** Names of the general assistant, in lower case. It also stands in the list of experts. */
export const DEFAULT_ASSISTANT_NAMES = ["tavo", "小塔"];

export function isDefaultAssistantAgent({ name }: ExpertPackage): boolean {
  return DEFAULT_ASSISTANT_NAMES.includes(String(name).trim().toLowerCase());
}

/** Reads expert records of all versions, which have given the members several names. */
export class ExpertPackageNormalizer {
  normalize(input: object): ExpertPackage {
    const record = input as Record<string, unknown>;
    const tools = { ...recordOf(record.tools_config), ...recordOf(record.toolConfiguration) };
    return {
      ...(input as ExpertPackage),
      expertId: firstText(record.expertId, record.expert_id, record.name),
      guidelines: firstList(record.guidelines, record.behavior_guidelines),
      skills: firstList(record.skills, record.skillBundles, record.skill_bundles),
      toolConfiguration: {
        preferredTools: firstList(
          tools.preferredTools,
          tools.preferred_tools,
          record.preferredTools,
          record.preferred_tools,
          // Older experts list under `tools` what they know how to use. That never kept them from using other tools.
          record.tools,
        ),
        disabledTools: firstList(
          tools.disabledTools,
          tools.disabled_tools,
          record.disabledTools,
          record.disabled_tools,
        ),
      },
    };
  }
}

export const expertPackageNormalizer = new ExpertPackageNormalizer();

function firstText(...candidates: unknown[]): string {
  return candidates.map(trimmedText).find(Boolean) ?? "";
}

function firstList(...candidates: unknown[]): string[] {
  return candidates.map(distinctTexts).find((texts) => texts.length > 0) ?? [];
}

function distinctTexts(value: unknown): string[] {
  return Array.isArray(value) ? [...new Set(value.map(trimmedText).filter(Boolean))] : [];
}

import { type ExpertPackage, isDefaultAssistantAgent } from "../../../../shared/experts.ts";
import type { SkillDefinition } from "../../../../shared/skills/SkillDefinition.ts";
import { describeSkill } from "../../../run/skills/describeSkill.ts";
import { isSkillEnabled } from "../../../run/skills/skillSwitches.ts";
import { useSettingsStore } from "../../../settings/settingsStore.ts";

export interface ComposerSuggestion {
  name: string;
  description: string;
  trigger?: string;
}

/** The end of the text while a skill or an expert is being named there, with its "/" or "@"; else empty. */
export function mentionBeingTyped(text: string): string {
  const lastWord = /(?<=^|\s)[/@]\S*$/.exec(text.slice(-MAX_MENTION_LENGTH))?.[0];
  // An expert's name may hold blanks.
  const isOnlyAnExpert = text.length < MAX_MENTION_LENGTH && /^@.*\S$/.test(text);
  return lastWord ?? (isOnlyAnExpert ? text : "");
}

const MAX_MENTION_LENGTH = 80;

function matching<Item>(items: readonly Item[], mention: string, wordsOf: (item: Item) => string[]): Item[] {
  const query = mention.slice(1).trim().toLowerCase();
  const rankOf = (item: Item) => {
    const words = wordsOf(item).map((word) => word.toLowerCase());
    if (words[0] === query) return 0;
    return words[0]?.includes(query) ? 1 : words.some((word) => word.includes(query)) ? 2 : -1;
  };
  // Enter takes the first row: after "/pdf" that must not be a skill which only mentions PDF.
  return items.filter((item) => rankOf(item) >= 0).sort((a, b) => rankOf(a) - rankOf(b));
}

export function skillSuggestions(
  skills: readonly SkillDefinition[],
  mention: string,
  text: string,
): ComposerSuggestion[] {
  const called = text.slice(0, -mention.length).split(/\s+/);
  const offered = skills
    .filter(
      (skill) => skill.userInvocable !== false && isSkillEnabled(skill) && !called.includes(`/${skill.name}`),
    )
    .map((skill) => ({ ...skill, description: describeSkill(skill) }));
  return matching(offered, mention, ({ name, description, tags = [] }) => [
    name,
    description,
    tags.join(" "),
  ]);
}

export function agentSuggestions(experts: readonly ExpertPackage[], mention: string): ComposerSuggestion[] {
  const { disabledAgents } = useSettingsStore.getState();
  const offered = experts.filter(
    (expert) => !isDefaultAssistantAgent(expert) && !disabledAgents.includes(expert.name),
  );
  return matching(offered, mention, ({ name, description }) => [name, description]).map(
    ({ name, description }) => ({ name, description }),
  );
}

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

/** A "/skill" or "@expert" that the user is typing. */
export interface Mention {
  before: string;
  /** What the user has typed of the skill's or expert's name, with the "/" or "@" before it. */
  text: string;
  /** The mention begins in the middle of a word, where a "/" need not call a skill. */
  isInWord: boolean;
}

const MAX_MENTION_LENGTH = 80;
const MENTION = /(?<=^|[\s，。；：！？、（“])[/@]\S*$/;
/**
 * Chinese has no blanks between words, so a mention may directly follow one. But "元/件" and "和/或" are too short to name
 * a skill, and "客户/德国/报价" is a path.
 */
const MENTION_IN_CHINESE = /(?<=(?:^|[\s，。；：！？、（“])[^\s/]*\p{Script=Han})(?:\/[^\s/]{2,}|@[^\s@]*)$/u;

/** The mention at the end of the text before the caret, if there is one. */
export function mentionBeingTyped(text: string): Mention | undefined {
  const end = text.slice(-MAX_MENTION_LENGTH);
  // An expert's name may contain blanks. That is recognised only when nothing stands before its "@".
  const isOnlyAnExpert = end === text && /^@.*\S$/.test(text);
  const apart = MENTION.exec(end)?.[0] ?? (isOnlyAnExpert ? text : undefined);
  const mention = apart ?? MENTION_IN_CHINESE.exec(end)?.[0];
  return mention === undefined
    ? undefined
    : { before: text.slice(0, -mention.length), text: mention, isInWord: apart === undefined };
}

function matching<Item>(items: readonly Item[], mention: Mention, wordsOf: (item: Item) => string[]): Item[] {
  const query = mention.text.slice(1).trim().toLowerCase();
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
  mention: Mention,
  text: string,
): ComposerSuggestion[] {
  const { before } = mention;
  const called = `${before} ${text.slice(before.length + mention.text.length)}`.split(/\s+/);
  const isMeant = ({ name }: SkillDefinition) =>
    !mention.isInWord || `/${name}`.toLowerCase().startsWith(mention.text.toLowerCase());
  const offered = skills
    .filter(
      (skill) =>
        skill.userInvocable !== false &&
        isSkillEnabled(skill) &&
        !called.includes(`/${skill.name}`) &&
        isMeant(skill),
    )
    .map((skill) => ({ ...skill, description: describeSkill(skill) }));
  return matching(offered, mention, ({ name, description, tags = [] }) => [
    name,
    description,
    tags.join(" "),
  ]);
}

export function agentSuggestions(experts: readonly ExpertPackage[], mention: Mention): ComposerSuggestion[] {
  const { disabledAgents } = useSettingsStore.getState();
  const offered = experts.filter(
    (expert) => !isDefaultAssistantAgent(expert) && !disabledAgents.includes(expert.name),
  );
  return matching(offered, mention, ({ name, description }) => [name, description]).map(
    ({ name, description }) => ({ name, description }),
  );
}

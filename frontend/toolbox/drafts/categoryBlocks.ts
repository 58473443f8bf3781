/*
 * Keeps the list of blocked skill names in a store and in the page storage, so that it outlasts a
 * reload. Names are compared exactly, and each change writes the whole list to both places.
 */
import { create } from "zustand";
import { pageStorage } from "../../conversations/storage/pageStorage.ts";
import { forgetRejections } from "./draftFiles.ts";

/**
 * Must be declared before the store, which reads the storage while this module loads.
 */
const STORAGE_KEY = "tavo.skill.category-blocks.v1";

/** The name of a skill that the agent must not propose any more. */
interface SkillCategoryBlock {
  skillName: string;
  description: string;
  createdAt: number;
}

/** The names of skills that the agent must not propose any more, the newest first. */
export const useCategoryBlocks = create<{ blocks: SkillCategoryBlock[] }>()(() => ({ blocks: readBlocks() }));

export function isBlocked(skillName: string): boolean {
  return useCategoryBlocks.getState().blocks.some((block) => block.skillName === skillName);
}

export function blockSkillCategory(skillName: string, description: string): void {
  if (isBlocked(skillName)) return;
  // Putting the new block in front keeps the newest first without sorting again.
  writeBlocks([{ skillName, description, createdAt: Date.now() }, ...useCategoryBlocks.getState().blocks]);
}

export async function unblockSkillCategory(skillName: string): Promise<void> {
  // Comes first: if it fails, the name stays blocked and the user can try again.
  await forgetRejections(skillName);
  writeBlocks(useCategoryBlocks.getState().blocks.filter((block) => block.skillName !== skillName));
}

function readBlocks(): SkillCategoryBlock[] {
  try {
    const stored: SkillCategoryBlock[] = JSON.parse(pageStorage.getItem(STORAGE_KEY) ?? "[]");
    // Drops entries without a name or a time. Broken JSON, or a value that is no array, throws and
    // ends in an empty list.
    return stored
      .filter((block) => typeof block?.skillName === "string" && typeof block.createdAt === "number")
      .sort((a, b) => b.createdAt - a.createdAt);
  } catch {
    return [];
  }
}

function writeBlocks(blocks: SkillCategoryBlock[]): void {
  useCategoryBlocks.setState({ blocks });
  pageStorage.setItem(STORAGE_KEY, JSON.stringify(blocks));
}

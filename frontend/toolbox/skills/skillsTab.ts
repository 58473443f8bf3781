import { create } from "zustand";
import type { SkillDefinition } from "../../../shared/skills/SkillDefinition.ts";
import { describeSkill } from "../../run/skills/describeSkill.ts";
import { requestFrontendConfirmation } from "../../shell/confirmation/FrontendConfirmationService.ts";
import { remove } from "../../shell/desktopBridge/fileSystem.ts";
import { format, getTexts } from "../../shell/i18n/language.ts";
import { skillTexts } from "../../shell/i18n/texts/skills.ts";
import { failureText, showFailure } from "../../shell/toasts/showFailure.ts";
import { refreshDiscovery } from "../discovery/discoveryStore.ts";
import { showSuccess } from "../items/feedback.ts";

export type SkillsView = "installed" | "recommended" | "catalogue";

type SkillDialog =
  { kind: "detail" | "history"; skill: SkillDefinition } | { kind: "editor"; skill?: SkillDefinition };

interface SkillsTab {
  view: SkillsView;
  dialog?: SkillDialog;
  /** The names of the selected skills; undefined outside of the batch mode. */
  selection?: ReadonlySet<string>;
  isImporting: boolean;
}

export const useSkillsTab = create<SkillsTab>()(() => ({ view: "installed", isImporting: false }));

export const showSkillDialog = (dialog?: SkillDialog) => useSkillsTab.setState({ dialog });

export const setSelection = (names?: Iterable<string>) =>
  useSkillsTab.setState({ selection: names && new Set(names) });

export function toggleSelected(name: string): void {
  const selection = new Set(useSkillsTab.getState().selection);
  if (!selection.delete(name)) selection.add(name);
  setSelection(selection);
}

const systemSkillNames = ["docx", "pdf", "pptx", "xlsx", "mermaid-diagram", "skill-creator"];

/** A system skill can be switched off, but neither edited nor uninstalled. */
export function isSystemSkill({ source, name }: SkillDefinition): boolean {
  return source === "builtin" || systemSkillNames.includes(name);
}

export function matchesSearch(skill: SkillDefinition, query: string): boolean {
  const { name, trigger, tags = [] } = skill;
  return [name, describeSkill(skill), trigger, ...tags]
    .filter(Boolean)
    .join(" ")
    .toLowerCase()
    .includes(query);
}

/** Asks the user, deletes the skills' folders, and reports which are gone and which are not. */
export async function uninstallSkills(skills: SkillDefinition[]): Promise<void> {
  const texts = getTexts(skillTexts);
  const [only] = skills.length === 1 ? skills : [];
  const confirmed = await requestFrontendConfirmation({
    variant: "danger",
    title: only ? format(texts.uninstallTitle, { name: only.name }) : texts.batchUninstallTitle,
    message: only
      ? format(texts.uninstallQuestion, { folder: only.skillDir })
      : format(texts.batchUninstallQuestion, { count: skills.length }),
    confirmText: texts.uninstall,
  });
  if (!confirmed) return;
  const failures: string[] = [];
  for (const { name, skillDir } of skills) {
    await remove(skillDir, { recursive: true }).catch((error) =>
      failures.push(`${name}: ${failureText(error)}`),
    );
  }
  await refreshDiscovery();
  if (useSkillsTab.getState().selection) setSelection([]);
  const count = skills.length - failures.length;
  if (count > 0) showSuccess(format(texts.uninstalled, { count }));
  if (failures.length > 0) showFailure(texts.uninstallFailed, failures.join("; "));
}

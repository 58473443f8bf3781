import { File, Folder } from "lucide-react";
import { useEffect, useState } from "react";
import { baseName } from "../../../../shared/fileNames.ts";
import type { SkillDefinition } from "../../../../shared/skills/SkillDefinition.ts";
import { SkillMarkdownDocument } from "../../../../shared/skills/SkillMarkdownDocument.ts";
import { type EditableMetadata, serializeSkillMd } from "../../../../shared/skills/serializeSkillMd.ts";
import { isSkillEnabled, switchSkill } from "../../../run/skills/skillSwitches.ts";
import { readTextFile } from "../../../shell/desktopBridge/fileSystem.ts";
import { useTexts } from "../../../shell/i18n/language.ts";
import { itemEditorTexts } from "../../../shell/i18n/texts/itemEditors.ts";
import { skillTexts } from "../../../shell/i18n/texts/skills.ts";
import { SegmentedControl } from "../../../shell/ui/SegmentedControl.tsx";
import { Toggle } from "../../../shell/ui/Toggle.tsx";
import { useDiscoveryStore } from "../../discovery/discoveryStore.ts";
import { keepReplaced } from "../../history/skillHistory.ts";
import { ItemEditor, TextField } from "../../items/ItemEditor.tsx";
import { listFiles, saveItemToTavoDir } from "../../items/itemFiles.ts";
import { nameProblem, parsePackageList, useItemForm } from "../../items/itemForm.ts";

function formOf(skill: SkillDefinition | undefined) {
  return {
    name: skill?.name ?? "",
    description: skill?.description ?? "",
    license: skill?.license ?? "",
    trigger: skill?.trigger ?? "",
    doNotTrigger: skill?.doNotTrigger ?? "",
    userInvocable: skill?.userInvocable ?? true,
    context: skill?.context ?? "inline",
    maxTurns: String(skill?.maxTurns ?? ""),
    allowedTools: skill?.allowedTools?.join(", ") ?? "",
    argumentHint: skill?.argumentHint ?? "",
    tags: skill?.tags?.join(", ") ?? "",
    content: skill?.content ?? "",
  };
}

type SkillForm = ReturnType<typeof formOf>;

function buildMetadata(form: SkillForm): EditableMetadata {
  return {
    name: form.name,
    description: form.description.trim(),
    license: form.license.trim(),
    trigger: form.trigger.trim(),
    doNotTrigger: form.doNotTrigger.trim(),
    userInvocable: form.userInvocable,
    context: form.context,
    maxTurns: form.maxTurns ? Number(form.maxTurns) : undefined,
    allowedTools: parsePackageList(form.allowedTools),
    argumentHint: form.argumentHint.trim(),
    tags: parsePackageList(form.tags),
  };
}

export function SkillEditor({ skill, onClose }: { skill?: SkillDefinition; onClose: () => void }) {
  const { instructions } = useTexts(skillTexts);
  const { skill: texts, ...common } = useTexts(itemEditorTexts);
  const { form, field, isChanged, hasEdits, setName } = useItemForm(() => formOf(skill));
  const [others] = useState(() => useDiscoveryStore.getState().skills);
  const problem = nameProblem(form.name, skill?.name, others);

  const save = async () => {
    // Only fields that the user has changed are written. The rest of the file stays as it is, even where this form
    // shows only a part of it.
    const touched = Object.entries(buildMetadata(form)).filter(
      ([key]) => !skill || isChanged(key as keyof SkillForm),
    );
    const original = skill && (await readTextFile(skill.filePath));
    // The agent may have improved the instructions since the form was opened.
    const latest = original && new SkillMarkdownDocument(original).split().content;
    const instructions = latest === undefined || isChanged("content") ? form.content : latest;
    if (skill && latest !== skill.content && instructions !== latest) {
      await keepReplaced(skill.skillDir, [baseName(skill.filePath)]);
    }
    const wasOff = skill && !isSkillEnabled(skill);
    const filePath = await saveItemToTavoDir(
      "skills",
      form.name,
      serializeSkillMd(Object.fromEntries(touched), instructions, original),
      skill,
    );
    // Which skills are switched off is stored by file and name, so a renamed skill would be on again.
    if (wasOff && skill.name !== form.name) {
      switchSkill(
        { ...skill, name: form.name, filePath, source: filePath === skill.filePath ? skill.source : "user" },
        false,
      );
    }
  };
  const setMaxTurns = (typed: string) => {
    const turns = Number.parseInt(typed, 10);
    if (typed === "" || turns >= 1) field("maxTurns").onChange(typed && String(turns));
  };

  return (
    <ItemEditor
      title={skill ? texts.editTitle : texts.newTitle}
      instructionsLabel={instructions}
      instructions={form.content}
      onInstructionsChange={field("content").onChange}
      hasEdits={hasEdits}
      canSave={form.name !== "" && !problem}
      save={save}
      onClose={onClose}
    >
      <TextField
        autoFocus
        label={common.name}
        placeholder="quote-sheet"
        value={form.name}
        onChange={setName}
        problem={problem}
      />
      <TextField
        label={common.description}
        placeholder={texts.descriptionHint}
        rows={3}
        {...field("description")}
      />
      <TextField label={texts.trigger} placeholder={texts.triggerHint} rows={2} {...field("trigger")} />
      <TextField
        label={texts.doNotTrigger}
        placeholder={texts.doNotTriggerHint}
        rows={2}
        {...field("doNotTrigger")}
      />
      <TextField label={texts.tags} placeholder={texts.commaHint} {...field("tags")} />
      <TextField label={texts.argumentHint} {...field("argumentHint")} />
      <div className="flex h-10 items-center justify-between font-medium text-list text-secondary">
        {texts.userInvocable}
        <Toggle
          aria-label={texts.userInvocable}
          checked={form.userInvocable}
          onChange={() => field("userInvocable").onChange(!form.userInvocable)}
        />
      </div>
      <div className="flex items-center justify-between font-medium text-list text-secondary">
        {texts.context}
        <SegmentedControl
          label={texts.context}
          {...field("context")}
          options={[
            { value: "inline", label: texts.inline },
            { value: "fork", label: texts.fork },
          ]}
        />
      </div>
      <TextField label={texts.maxTurns} inputMode="numeric" value={form.maxTurns} onChange={setMaxTurns} />
      <TextField label={texts.allowedTools} placeholder={texts.commaHint} {...field("allowedTools")} />
      <TextField label={texts.license} {...field("license")} />
      {skill && <SupportingFiles skillDir={skill.skillDir} />}
    </ItemEditor>
  );
}

function SupportingFiles({ skillDir }: { skillDir: string }) {
  const texts = useTexts(itemEditorTexts).skill;
  const [paths, setPaths] = useState<string[]>([]);
  useEffect(() => {
    const skips = (name: string) =>
      name.startsWith(".") || name === "node_modules" || name.toLowerCase() === "skill.md";
    listFiles(skillDir, skips).then(setPaths, () => setPaths([]));
  }, [skillDir]);
  if (paths.length === 0) return null;
  const folders = Map.groupBy(paths, (path) => path.slice(0, path.indexOf("/") + 1));
  const row = (Icon: typeof File, name: string, key: string, indent = "") => (
    <li key={key} className={`flex h-6 items-center gap-1.5 ${indent}`}>
      <Icon size={14} className="shrink-0 text-muted" />
      <span className="truncate">{name}</span>
    </li>
  );
  return (
    <section className="pt-2">
      <h3 className="mb-1 font-medium text-list text-secondary">{texts.supportingFiles}</h3>
      <ul className="text-note">
        {[...folders].flatMap(([folder, files]) => [
          folder && row(Folder, folder.slice(0, -1), folder),
          ...files.map((path) => row(File, path.slice(folder.length), path, folder && "pl-5")),
        ])}
      </ul>
    </section>
  );
}

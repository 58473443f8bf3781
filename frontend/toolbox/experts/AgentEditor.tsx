/*
 * Creates an expert or edits an existing one through a form of plain strings. The form is filled
 * once from the given expert; on saving, the file is read again and only the user's edits are laid
 * over its current state. The result goes back to text as metadata plus system prompt and is
 * stored in the "agents" folder. Head entries that the form doesn't know are carried over, so
 * editing here doesn't lose them.
 */
import { useState } from "react";
import type { ExpertPackage } from "../../../shared/experts.ts";
import { parseAgentFile, readAgentHead, serializeAgentMd } from "../../../shared/skills/agentFile.ts";
import { readTextFile } from "../../shell/desktopBridge/fileSystem.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { expertTexts } from "../../shell/i18n/texts/experts.ts";
import { itemEditorTexts } from "../../shell/i18n/texts/itemEditors.ts";
import { allAgents, useDiscoveryStore } from "../discovery/discoveryStore.ts";
import { ItemEditor, TextField } from "../items/ItemEditor.tsx";
import { saveItemToTavoDir } from "../items/itemFiles.ts";
import { nameProblem, parseLines, parsePackageList, useItemForm } from "../items/itemForm.ts";
import { AvatarPicker } from "./AvatarPicker.tsx";

/** Older names of the lists in this form. If they stayed in the file, a list that the user has emptied would return. */
const SUPERSEDED_KEYS =
  /^(behavior_guidelines|skill_?bundles|tools|tools_config|(preferred|disabled)_?tools)$/i;

/**
 * Flattens an expert into form fields, with lists as one item per line: ["a", "b"] becomes "a\nb".
 * Without an expert each field is empty. It runs for the opening form and again for the file's
 * state at saving, so both have the same shape and edits can be moved from one to the other.
 */
function formOf(agent: ExpertPackage | undefined) {
  const lines = (list: string[] = []) => list.join("\n");
  return {
    name: agent?.name ?? "",
    description: agent?.description ?? "",
    category: agent?.category ?? "",
    avatar: agent?.avatar ?? "",
    samplePrompts: lines(agent?.samplePrompts),
    guidelines: lines(agent?.guidelines),
    skills: lines(agent?.skills),
    preferredTools: lines(agent?.toolConfiguration.preferredTools),
    disabledTools: lines(agent?.toolConfiguration.disabledTools),
    systemPrompt: agent?.systemPrompt ?? "",
  };
}

export function AgentEditor({ agent, onClose }: { agent?: ExpertPackage; onClose: () => void }) {
  const { systemPrompt } = useTexts(expertTexts);
  const { expert: texts, ...common } = useTexts(itemEditorTexts);
  const { form, field, editsOver, hasEdits, setName } = useItemForm(() => formOf(agent));
  // The other experts are taken once, when the form opens. Reading through getState doesn't
  // subscribe, so a later discovery neither redraws the form nor changes the names it is checked
  // against.
  const [others] = useState(() => allAgents(useDiscoveryStore.getState()));
  const problem = nameProblem(form.name, agent?.name, others);

  // If the file can't be read, this rejects before anything is written. A new expert has no file,
  // so the original text is empty and there is no latest version.
  const save = async () => {
    const original = agent?.filePath ? await readTextFile(agent.filePath) : "";
    // The agent may have improved the expert since the form was opened.
    const latest = (agent?.filePath && parseAgentFile(original, agent.filePath)) || agent;
    // Fields the user left alone take the value of the latest version, not the one shown when the
    // form opened.
    const edited = editsOver(formOf(latest));
    // The order matters: the old head is spread first, so the form's values win over entries of
    // the same name while unknown entries survive. An old top-level "disabled_tools" is dropped,
    // because that list is now written under toolConfiguration. An expert without an ID gets the
    // name it has at this save.
    const metadata = {
      ...Object.fromEntries(
        Object.entries(readAgentHead(original)).filter(([key]) => !SUPERSEDED_KEYS.test(key)),
      ),
      name: edited.name,
      description: edited.description.trim(),
      avatar: edited.avatar.trim(),
      samplePrompts: parseLines(edited.samplePrompts),
      // Conversations are bound to this ID, so it stays the same when the expert is renamed.
      expertId: latest?.expertId || edited.name,
      category: edited.category.trim(),
      guidelines: parseLines(edited.guidelines),
      skills: parsePackageList(edited.skills),
      toolConfiguration: {
        preferredTools: parsePackageList(edited.preferredTools),
        disabledTools: parsePackageList(edited.disabledTools),
      },
    };
    // The system prompt is passed apart from the metadata and, unlike the description, is not
    // trimmed.
    const content = serializeAgentMd(metadata, edited.systemPrompt);
    await saveItemToTavoDir("agents", edited.name, content, latest);
  };

  // An empty name blocks saving by a check of its own, whether or not nameProblem has a message
  // for it.
  return (
    <ItemEditor
      title={agent ? texts.editTitle : texts.newTitle}
      instructionsLabel={systemPrompt}
      instructions={form.systemPrompt}
      onInstructionsChange={field("systemPrompt").onChange}
      hasEdits={hasEdits}
      canSave={form.name !== "" && !problem}
      save={save}
      onClose={onClose}
    >
      <TextField
        autoFocus
        label={common.name}
        placeholder="customs-advisor"
        value={form.name}
        onChange={setName}
        problem={problem}
      />
      <TextField label={common.description} rows={2} {...field("description")} />
      <TextField label={texts.category} placeholder={texts.categoryHint} {...field("category")} />
      <AvatarPicker label={texts.avatar} {...field("avatar")} />
      <TextField
        label={texts.samplePrompts}
        placeholder={texts.linesHint}
        rows={3}
        {...field("samplePrompts")}
      />
      <TextField
        label={texts.guidelines}
        placeholder={texts.guidelinesHint}
        rows={3}
        {...field("guidelines")}
      />
      <TextField label={texts.skills} placeholder={texts.skillsHint} rows={2} {...field("skills")} />
      <TextField
        label={texts.preferredTools}
        placeholder={texts.preferredToolsHint}
        rows={2}
        {...field("preferredTools")}
      />
      <TextField
        label={texts.disabledTools}
        placeholder={texts.disabledToolsHint}
        rows={2}
        {...field("disabledTools")}
      />
    </ItemEditor>
  );
}

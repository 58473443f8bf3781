/*
 * Shows one expert in a dialog: who added it, its sample prompts and its instructions. Which
 * actions appear depends on the expert: the general assistant gets none, a built-in one can be
 * chatted with and switched, and the user's own can also be edited and uninstalled. Whether it is
 * on comes from the settings store, so the toggle writes there and the dialog redraws from it.
 * Editing and uninstalling are handed over to expertsTab.ts.
 */
import { MessageSquare, Pencil, Trash2 } from "lucide-react";
import { BuiltinAgentProtection } from "../../../shared/BuiltinAgentProtection.ts";
import { type ExpertPackage, isDefaultAssistantAgent } from "../../../shared/experts.ts";
import { startExpertConversation } from "../../chat/openConversation.ts";
import { AgentAvatar } from "../../messages/subagents/AgentAvatar.tsx";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { useI18n, useTexts } from "../../shell/i18n/language.ts";
import { expertTexts } from "../../shell/i18n/texts/experts.ts";
import { skillTexts } from "../../shell/i18n/texts/skills.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { Toggle } from "../../shell/ui/Toggle.tsx";
import { InstructionsBox } from "../items/InstructionsBox.tsx";
import { DetailDialog, Fact } from "../items/parts.tsx";
import { showExpertDialog, uninstallExpert } from "./expertsTab.ts";

export function AgentDetailModal({ agent, onClose }: { agent: ExpertPackage; onClose: () => void }) {
  const { t, format } = useI18n();
  const texts = useTexts(expertTexts);
  const common = useTexts(skillTexts);
  const { name, avatar, description, samplePrompts = [], systemPrompt } = agent;
  // The settings list the names that are off, so an expert missing from that list counts as on.
  // The key is the name, not the expert's ID.
  const isOn = useSettingsStore((state) => !state.disabledAgents.includes(name));
  const isBuiltin = BuiltinAgentProtection.isBuiltin(agent);
  // The general assistant is listed among the experts, but it cannot be called in, switched off or edited.
  const isExpert = !isDefaultAssistantAgent(agent);
  // The dialog closes before uninstallExpert asks for confirmation, so it stays closed when the
  // user declines.
  const uninstall = () => {
    onClose();
    void uninstallExpert(agent);
  };

  // The toggle stays when the expert is off, as it is the way to switch it on again; only the chat
  // button goes.
  const controls = (
    <>
      {isOn && (
        <Button onClick={() => startExpertConversation(name)}>
          <MessageSquare size={15} />
          {texts.agentStartChat}
        </Button>
      )}
      <Toggle
        aria-label={format(common.enableNamed, { name })}
        checked={isOn}
        onChange={() => useSettingsStore.getState().toggleAgentEnabled(name)}
      />
    </>
  );
  // The editor needs no onClose first: the store holds a single dialog, and opening the editor
  // overwrites this one.
  const footer = (
    <>
      <Button variant="ghost" className="ml-auto" onClick={() => showExpertDialog({ kind: "editor", agent })}>
        <Pencil size={15} />
        {common.edit}
      </Button>
      <Button variant="ghost" className="text-danger hover:text-danger" onClick={uninstall}>
        <Trash2 size={15} />
        {common.uninstall}
      </Button>
    </>
  );
  // Sample prompts pass through a Set because their text is also the React key, and duplicates
  // would clash.
  return (
    <DetailDialog
      icon={<AgentAvatar size="sm" name={name} avatar={avatar} />}
      title={name}
      controls={isExpert && controls}
      footer={isExpert && !isBuiltin && footer}
      onClose={onClose}
    >
      {description && <Fact label="Description">{description}</Fact>}
      <Fact label={common.skillAddedBy}>{isBuiltin ? "System" : "User"}</Fact>
      {isExpert && samplePrompts.length > 0 && (
        <Fact label={t.toolbox.agentSamplePrompts}>
          <ul className="flex flex-wrap gap-1.5 pt-1">
            {[...new Set(samplePrompts)].map((prompt) => (
              <li key={prompt} className="rounded-row bg-sunken px-2.5 py-1">
                {prompt}
              </li>
            ))}
          </ul>
        </Fact>
      )}
      {isExpert && systemPrompt && (
        <InstructionsBox className="h-80" label={texts.systemPrompt} text={systemPrompt} />
      )}
    </DetailDialog>
  );
}

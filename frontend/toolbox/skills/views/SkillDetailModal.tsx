import { Clock, Download, FileText, MessageSquare, Pencil, Trash2 } from "lucide-react";
import type { SkillDefinition } from "../../../../shared/skills/SkillDefinition.ts";
import { openNewConversation } from "../../../chat/openConversation.ts";
import { useChatStore } from "../../../conversations/chat/chatStore.ts";
import { describeSkill } from "../../../run/skills/describeSkill.ts";
import { useTexts } from "../../../shell/i18n/language.ts";
import { skillTexts } from "../../../shell/i18n/texts/skills.ts";
import { Button } from "../../../shell/ui/Button.tsx";
import { IconButton } from "../../../shell/ui/IconButton.tsx";
import { InstructionsBox } from "../../items/InstructionsBox.tsx";
import { DetailDialog, Fact, IconTile } from "../../items/parts.tsx";
import { isSystemSkill, showSkillDialog, uninstallSkills } from "../skillsTab.ts";
import { SkillSwitch, SourceBadge, useSkillEnabled } from "./InstalledSkills.tsx";

export function SkillDetailModal({ skill, onClose }: { skill: SkillDefinition; onClose: () => void }) {
  const texts = useTexts(skillTexts);
  const isOn = useSkillEnabled(skill);
  const closing = (action: () => unknown) => () => {
    onClose();
    action();
  };
  const tryInChat = () => {
    openNewConversation();
    useChatStore.getState().setPendingAutoSkill(skill.name);
  };
  const handleExport = async () => (await import("../skillPackages.ts")).exportSkill(skill);

  const footer = (
    <>
      {isOn && (
        <Button onClick={closing(tryInChat)}>
          <MessageSquare size={15} />
          {texts.skillTryInChat}
        </Button>
      )}
      <IconButton
        className="ml-auto"
        label={texts.historyMenuLabel}
        onClick={() => showSkillDialog({ kind: "history", skill })}
      >
        <Clock size={16} />
      </IconButton>
      <IconButton label={texts.exportSkill} onClick={closing(handleExport)}>
        <Download size={16} />
      </IconButton>
      {!isSystemSkill(skill) && (
        <>
          <IconButton label={texts.edit} onClick={() => showSkillDialog({ kind: "editor", skill })}>
            <Pencil size={16} />
          </IconButton>
          <IconButton
            label={texts.uninstall}
            className="text-danger hover:text-danger"
            onClick={closing(() => uninstallSkills([skill]))}
          >
            <Trash2 size={16} />
          </IconButton>
        </>
      )}
    </>
  );
  return (
    <DetailDialog
      icon={
        <IconTile isOff={!isOn}>
          <FileText size={18} />
        </IconTile>
      }
      title={skill.name}
      tags={<SourceBadge skill={skill} />}
      controls={<SkillSwitch skill={skill} />}
      footer={footer}
      onClose={onClose}
    >
      <Fact label="Description">{describeSkill(skill)}</Fact>
      <Fact label={texts.skillAddedBy}>{texts.sources[skill.source ?? "user"]}</Fact>
      <InstructionsBox className="h-96" label={texts.instructions} text={skill.content} />
    </DetailDialog>
  );
}

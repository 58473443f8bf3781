import { ListChecks, PackageOpen } from "lucide-react";
import { useEffect } from "react";
import { useTexts } from "../../../shell/i18n/language.ts";
import { skillTexts } from "../../../shell/i18n/texts/skills.ts";
import { Button } from "../../../shell/ui/Button.tsx";
import { MenuItem } from "../../../shell/ui/Menu.tsx";
import { SegmentedControl } from "../../../shell/ui/SegmentedControl.tsx";
import { SkillCategoryBlocksPanel, SkillDraftsPanel } from "../../drafts/panels.tsx";
import { SkillHistoryModal } from "../../history/SkillHistoryModal.tsx";
import { CreateMenu } from "../../items/parts.tsx";
import { CatalogueSkills } from "../../market/CatalogueSkills.tsx";
import { RecommendedSkills } from "../../market/RecommendedSkills.tsx";
import { type SkillsView, setSelection, showSkillDialog, useSkillsTab } from "../skillsTab.ts";
import { InstalledSkills } from "./InstalledSkills.tsx";
import { SkillDetailModal } from "./SkillDetailModal.tsx";
import { SkillEditor } from "./SkillEditor.tsx";

const VIEWS: SkillsView[] = ["installed", "recommended", "catalogue"];

/** The toolbox's tab for skills: the user's own, those that the agent proposes, and those that can be installed. */
export function SkillsSection() {
  const texts = useTexts(skillTexts);
  const view = useSkillsTab((state) => state.view);
  const isBatch = useSkillsTab((state) => state.selection !== undefined);
  useEffect(() => () => useSkillsTab.setState({ selection: undefined, dialog: undefined }), []);
  return (
    <>
      <div className="mb-4 flex items-center justify-between gap-3">
        <SegmentedControl
          label={texts.viewLabel}
          value={view}
          onChange={(chosen) => useSkillsTab.setState({ view: chosen, selection: undefined })}
          options={VIEWS.map((value) => ({ value, label: texts.views[value] }))}
        />
        {view === "installed" && !isBatch && (
          <Button variant="ghost" onClick={() => setSelection([])}>
            <ListChecks size={15} />
            {texts.batch}
          </Button>
        )}
      </div>
      {view === "installed" && (
        <>
          <SkillDraftsPanel />
          <SkillCategoryBlocksPanel />
          <InstalledSkills />
        </>
      )}
      {view === "recommended" && <RecommendedSkills />}
      {view === "catalogue" && <CatalogueSkills />}
      <OpenDialog />
    </>
  );
}

function OpenDialog() {
  const dialog = useSkillsTab((state) => state.dialog);
  const close = () => showSkillDialog(undefined);
  if (dialog?.kind === "editor") return <SkillEditor skill={dialog.skill} onClose={close} />;
  if (dialog?.kind === "history") return <SkillHistoryModal skill={dialog.skill} onClose={close} />;
  return dialog && <SkillDetailModal skill={dialog.skill} onClose={close} />;
}

export function AddSkillMenu() {
  const texts = useTexts(skillTexts);
  const isImporting = useSkillsTab((state) => state.isImporting);
  const handleImport = async () => {
    useSkillsTab.setState({ isImporting: true });
    await (await import("../skillPackages.ts")).importSkill();
    useSkillsTab.setState({ isImporting: false });
  };
  return (
    <CreateMenu
      kind="skills"
      label={texts.add}
      prompt={texts.aiCreateSkillPrompt}
      onManualCreate={() => showSkillDialog({ kind: "editor" })}
    >
      <MenuItem icon={<PackageOpen size={15} />} disabled={isImporting} onSelect={handleImport}>
        {texts.importSkill}
      </MenuItem>
    </CreateMenu>
  );
}

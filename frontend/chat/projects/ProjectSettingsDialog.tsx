import { Archive, FolderOpen } from "lucide-react";
import { type FormEvent, useEffect, useId, useState } from "react";
import { useProjectStore } from "../../conversations/projects/projectStore.ts";
import { openPath } from "../../shell/desktopBridge/shell.ts";
import { useI18n, useTexts } from "../../shell/i18n/language.ts";
import { projectDialogTexts } from "../../shell/i18n/texts/projectDialogs.ts";
import { showFailure } from "../../shell/toasts/showFailure.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { ConfirmDialog } from "../../shell/ui/ConfirmDialog.tsx";
import { Dialog } from "../../shell/ui/Dialog.tsx";
import { FieldLabel, fieldLabelLook } from "../../shell/ui/FieldLabel.tsx";
import { Input } from "../../shell/ui/Input.tsx";

interface ProjectSettingsDialogProps {
  projectId: string;
  onClose: () => void;
}

export default function ProjectSettingsDialog({ projectId, onClose }: ProjectSettingsDialogProps) {
  const { t, format } = useI18n();
  const texts = useTexts(projectDialogTexts);
  const formId = useId();
  const project = useProjectStore(({ projects }) => projects[projectId]);
  const [name, setName] = useState(project?.name ?? "");
  const [isConfirming, setConfirming] = useState(false);
  useEffect(() => {
    setName(project?.name ?? "");
    setConfirming(false);
  }, [project]);
  if (!project) return null;

  const canSave = name.trim() !== "" && name.trim() !== project.name;
  const save = (event: FormEvent) => {
    event.preventDefault();
    useProjectStore.getState().updateProject(projectId, { name: name.trim() });
    onClose();
  };
  const archive = () => {
    useProjectStore.getState().archiveProject(projectId);
    onClose();
  };
  const openFolder = () =>
    void openPath(project.workspacePath).catch((error) => showFailure(texts.openFolderFailed, error));

  return (
    <Dialog
      open
      onClose={() => (isConfirming ? setConfirming(false) : onClose())}
      title={t.project.settings}
      footer={
        <>
          <Button variant="ghost" className="mr-auto -ml-2" onClick={() => setConfirming(true)}>
            <Archive size={14} />
            {texts.archive}
          </Button>
          <Button variant="ghost" onClick={onClose}>
            {t.common.cancel}
          </Button>
          <Button type="submit" form={formId} disabled={!canSave}>
            {t.common.save}
          </Button>
        </>
      }
    >
      <form id={formId} className="text-list" onSubmit={save}>
        <FieldLabel htmlFor={`${formId}-name`}>{texts.name}</FieldLabel>
        <Input
          id={`${formId}-name`}
          autoFocus
          value={name}
          placeholder={texts.namePlaceholder}
          onChange={({ target }) => setName(target.value)}
        />
        <p className={`mt-4 ${fieldLabelLook}`}>{texts.folder}</p>
        <div className="flex items-center gap-3">
          <p title={project.workspacePath} className="min-w-0 flex-1 select-text truncate text-muted">
            {project.workspacePath}
          </p>
          <Button variant="outline" size="sm" onClick={openFolder}>
            <FolderOpen size={14} />
            {texts.openFolder}
          </Button>
        </div>
      </form>
      <ConfirmDialog
        open={isConfirming}
        variant="danger"
        title={texts.archiveTitle}
        message={format(texts.archiveMessage, { name: project.name })}
        confirmText={texts.archive}
        cancelText={t.common.cancel}
        onConfirm={archive}
        onCancel={() => setConfirming(false)}
      />
    </Dialog>
  );
}

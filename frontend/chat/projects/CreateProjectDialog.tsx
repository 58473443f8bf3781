import { ChevronDown, FolderOpen, FolderPlus } from "lucide-react";
import { type FormEvent, useEffect, useId, useState } from "react";
import { baseName } from "../../../shared/fileNames.ts";
import { useProjectStore } from "../../conversations/projects/projectStore.ts";
import { leaveForms, useUnsavedEdits } from "../../settings/views/unsavedEdits.ts";
import { openDialog } from "../../shell/desktopBridge/dialogs.ts";
import { useI18n, useTexts } from "../../shell/i18n/language.ts";
import { projectDialogTexts } from "../../shell/i18n/texts/projectDialogs.ts";
import { failureText } from "../../shell/toasts/showFailure.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { Dialog } from "../../shell/ui/Dialog.tsx";
import { FieldLabel, fieldLabelLook } from "../../shell/ui/FieldLabel.tsx";
import { Input } from "../../shell/ui/Input.tsx";
import { Menu, MenuItem } from "../../shell/ui/Menu.tsx";
import { TextArea } from "../../shell/ui/TextArea.tsx";
import { createProject, defaultProjectsFolder, scratchFolder } from "./createProject.ts";
import type { FolderMode, ProjectPresets } from "./ProjectPresets.ts";

interface CreateProjectDialogProps extends ProjectPresets {
  open: boolean;
  onClose: () => void;
}

/** Makes a project, or an expert's workspace, of a folder. What the user has typed is gone when the dialog closes. */
export default function CreateProjectDialog({ open, ...properties }: CreateProjectDialogProps) {
  return open ? <OpenDialog {...properties} /> : null;
}

function OpenDialog({ onClose, ...presets }: Omit<CreateProjectDialogProps, "open">) {
  const { t, format } = useI18n();
  const texts = useTexts(projectDialogTexts);
  const wording = useWording(presets.presentation);
  const formId = useId();
  const [name, setName] = useState(presets.presetName ?? "");
  const [requirements, setRequirements] = useState("");
  const [example, setExample] = useState({ name: "", requirement: "" });
  const [mode, setMode] = useState<FolderMode>(presets.presetMode ?? "scratch");
  const [chosenFolder, setChosenFolder] = useState(presets.presetFolder ?? "");
  const [projectsFolder, setProjectsFolder] = useState("");
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState("");
  const fail = (failure: unknown) => setError(failureText(failure) || texts.createFailed);
  useEffect(() => void defaultProjectsFolder().then(setProjectsFolder, () => {}), []);
  useUnsavedEdits(formId, requirements !== example.requirement);
  const leave = () => void leaveForms(onClose, formId);

  const newFolder = projectsFolder && name.trim() ? scratchFolder(projectsFolder, name) : projectsFolder;
  const folder = mode === "scratch" ? newFolder : chosenFolder;
  const owner = useProjectStore((store) => (folder ? store.getProjectByWorkspace(folder) : undefined));

  const chooseFolder = async () => {
    const path = await openDialog({ directory: true, title: t.folder.selectFolder }).catch(fail);
    if (!path) return;
    setChosenFolder(path);
    setError("");
    setName((typed) => typed || baseName(path));
  };
  const applyExample = (role: typeof example) => {
    // Keep a name that the user has typed himself.
    if (!name.trim() || name === example.name) setName(role.name);
    setExample(role);
    setRequirements(role.requirement);
  };
  const create = (event: FormEvent) => {
    event.preventDefault();
    if (!name.trim() || isBusy) return;
    setBusy(true);
    setError("");
    createProject({ ...presets, name: name.trim(), requirements: requirements.trim(), mode, chosenFolder })
      .then(onClose, fail)
      .finally(() => setBusy(false));
  };

  return (
    <Dialog
      open
      onClose={leave}
      title={wording.title}
      description={wording.description}
      className="w-130"
      footer={
        <>
          <p role="alert" className="min-w-0 flex-1 self-center break-words text-danger text-note">
            {error}
          </p>
          <Button variant="ghost" onClick={leave}>
            {t.common.cancel}
          </Button>
          <Button type="submit" form={formId} disabled={!name.trim() || isBusy}>
            {isBusy ? texts.creating : texts.create}
          </Button>
        </>
      }
    >
      <form id={formId} className="space-y-4 text-list" onSubmit={create}>
        <FieldLabel htmlFor={`${formId}-name`}>{texts.name}</FieldLabel>
        <Input
          id={`${formId}-name`}
          autoFocus
          value={name}
          placeholder={texts.namePlaceholder}
          onChange={({ target }) => setName(target.value)}
          onKeyDown={(event) =>
            event.key === "Enter" && event.nativeEvent.isComposing && event.preventDefault()
          }
        />
        <fieldset className="min-w-0">
          <legend className={fieldLabelLook}>{texts.folder}</legend>
          <div className="grid grid-cols-2 gap-2">
            {wording.modes.map(({ value, Icon, label, detail }) => (
              <label
                key={value}
                className="relative flex gap-2.5 rounded-card border border-border-strong p-2.5 outline-accent outline-offset-2 transition-colors duration-120 hover:bg-hover has-checked:border-accent has-checked:bg-accent-soft has-focus-visible:outline-2"
              >
                <input
                  type="radio"
                  name="mode"
                  className="absolute inset-0 size-full cursor-pointer opacity-0"
                  checked={mode === value}
                  onChange={() => setMode(value)}
                />
                <Icon size={16} className="mt-0.5 shrink-0 text-secondary" />
                <span>
                  <span className="block font-medium">{label}</span>
                  <span className="block text-note text-secondary">{detail}</span>
                </span>
              </label>
            ))}
          </div>
          <div className="mt-1.5 flex h-7 items-center gap-2">
            <p title={folder} className="min-w-0 flex-1 truncate text-muted text-note">
              {folder || (mode === "existing-folder" && texts.noFolder)}
            </p>
            {mode === "existing-folder" && (
              <Button variant="outline" size="sm" onClick={() => void chooseFolder()}>
                {texts.chooseFolder}
              </Button>
            )}
          </div>
          {owner && !isBusy && (
            <p className="mt-1 rounded-row bg-warning-soft px-2.5 py-1.5 text-note text-warning">
              {format(wording.conflict, { name: owner.name })}
            </p>
          )}
        </fieldset>
        <div>
          <div className="mb-1 flex items-center justify-between">
            <FieldLabel htmlFor={`${formId}-requirements`} className="mb-0">
              {texts.requirements}
            </FieldLabel>
            <ExampleMenu onChoose={applyExample} />
          </div>
          <TextArea
            id={`${formId}-requirements`}
            rows={5}
            value={requirements}
            placeholder={texts.requirementsPlaceholder}
            className="text-list leading-relaxed"
            onChange={({ target }) => setRequirements(target.value)}
          />
        </div>
      </form>
    </Dialog>
  );
}

function ExampleMenu({ onChoose }: { onChoose: (role: { name: string; requirement: string }) => void }) {
  const { examples, exampleRoles } = useTexts(projectDialogTexts);
  return (
    <Menu
      align="end"
      className="w-80"
      trigger={
        <Button variant="ghost" size="sm" className="-mr-2">
          {examples}
          <ChevronDown size={13} />
        </Button>
      }
    >
      {exampleRoles.map((role) => (
        <MenuItem key={role.name} onSelect={() => onChoose(role)}>
          <span className="min-w-0">
            <span className="block truncate">{role.name}</span>
            <span className="block truncate text-muted text-note">{role.requirement.split("\n")[0]}</span>
          </span>
        </MenuItem>
      ))}
    </Menu>
  );
}

function useWording(presentation: ProjectPresets["presentation"]) {
  const { t } = useI18n();
  const plain = useTexts(projectDialogTexts);
  const expert = presentation && t.shellExtras.project;
  return {
    title: expert?.expertCreateTitle ?? t.project.create,
    description: expert?.expertCreateDesc ?? plain.description,
    conflict: expert?.expertConflictUpgrade ?? plain.conflict,
    modes: [
      {
        value: "scratch",
        Icon: FolderPlus,
        label: expert?.expertModeScratch ?? plain.modeScratch,
        detail: expert?.expertModeScratchDesc ?? plain.modeScratchDesc,
      },
      {
        value: "existing-folder",
        Icon: FolderOpen,
        label: expert?.expertModeExistingFolder ?? plain.modeExistingFolder,
        detail: expert?.expertModeExistingFolderDesc ?? plain.modeExistingFolderDesc,
      },
    ] as const,
  };
}

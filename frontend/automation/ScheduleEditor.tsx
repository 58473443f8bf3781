import { FolderOpen } from "lucide-react";
import { useEffect, useId, useState } from "react";
import type { ScheduledTask } from "../../shared/schedule.ts";
import { useProjectStore } from "../conversations/projects/projectStore.ts";
import { type PushTarget, recipientsOf } from "../im/outbound/ChannelMessagePushService.ts";
import { useIMChannelStore } from "../im/store/channelStore.ts";
import { runSources } from "../run/runSources.ts";
import { Field } from "../settings/views/providers/Field.tsx";
import { leaveForms, useUnsavedEdits } from "../settings/views/unsavedEdits.ts";
import { openDialog } from "../shell/desktopBridge/dialogs.ts";
import { format, useI18n, useTexts } from "../shell/i18n/language.ts";
import { scheduleTexts } from "../shell/i18n/texts/schedule.ts";
import { createLogger } from "../shell/logging/logger.ts";
import { failureText } from "../shell/toasts/showFailure.ts";
import { Button } from "../shell/ui/Button.tsx";
import { Dialog } from "../shell/ui/Dialog.tsx";
import { IconButton } from "../shell/ui/IconButton.tsx";
import { Input } from "../shell/ui/Input.tsx";
import { NativeSelect } from "../shell/ui/NativeSelect.tsx";
import { TextArea } from "../shell/ui/TextArea.tsx";
import { scheduledTaskRepositoryClient } from "./ScheduledTaskRepositoryClient.ts";
import { ScheduleSentence } from "./ScheduleSentence.tsx";
import { changesTo, draftOf, isComplete, payloadOf, type ScheduleDraft } from "./scheduleDraft.ts";
import { useScheduleStore } from "./scheduleStore.ts";

const LOOK_DELAY_MS = 300;

const log = createLogger("ScheduleEditor");

/** `OpenEditor` is mounted anew each time the editor opens, so that it never shows what was typed before. */
export function ScheduleEditor() {
  const isOpen = useScheduleStore((state) => state.showEditor);
  return isOpen && <OpenEditor />;
}

function OpenEditor() {
  const { t } = useI18n();
  const texts = useTexts(scheduleTexts);
  const formId = useId();
  const [task] = useState(() => {
    const { tasks, editingTaskId } = useScheduleStore.getState();
    return tasks[editingTaskId ?? ""];
  });
  const [draft, setDraft] = useState(() => draftOf(task));
  const [isSaving, setSaving] = useState(false);
  const [failure, setFailure] = useState("");
  const { closeEditor } = useScheduleStore.getState();
  useUnsavedEdits(formId, JSON.stringify(draft) !== JSON.stringify(draftOf(task)));
  const leave = () => void leaveForms(closeEditor, formId);
  const change = (patch: Partial<ScheduleDraft>) => setDraft((before) => ({ ...before, ...patch }));

  const save = async () => {
    if (!isComplete(draft) || isSaving) return;
    setSaving(true);
    setFailure("");
    const { projects } = useProjectStore.getState();
    try {
      if (task) await scheduledTaskRepositoryClient.update(task.id, changesTo(task, draft, projects));
      else await scheduledTaskRepositoryClient.create({ ...payloadOf(draft, projects), status: "active" });
      closeEditor();
    } catch (error) {
      log.error("failed to save task:", error);
      setFailure(format(texts.saveFailed, { reason: failureText(error) }));
    }
    setSaving(false);
  };

  return (
    <Dialog
      open
      onClose={leave}
      title={task ? texts.editTask : texts.newTask}
      className="w-150"
      footer={
        <>
          <p
            role="alert"
            className="wrap-anywhere min-w-0 flex-1 select-text self-center text-danger text-note"
          >
            {failure}
          </p>
          <Button variant="ghost" onClick={leave}>
            {t.common.cancel}
          </Button>
          <Button type="submit" form={formId} disabled={!isComplete(draft) || isSaving}>
            {isSaving ? t.shellExtras.schedule.saving : t.common.save}
          </Button>
        </>
      }
    >
      <form
        id={formId}
        className="space-y-4"
        onSubmit={(event) => {
          event.preventDefault();
          void save();
        }}
      >
        <Field label={texts.name} htmlFor={`${formId}-name`}>
          <Input
            id={`${formId}-name`}
            autoFocus
            placeholder={texts.namePlaceholder}
            value={draft.name}
            onChange={({ target }) => change({ name: target.value })}
          />
        </Field>
        <Field label={texts.prompt} htmlFor={`${formId}-prompt`}>
          <TextArea
            id={`${formId}-prompt`}
            rows={6}
            placeholder={texts.promptPlaceholder}
            className="resize-y"
            value={draft.prompt}
            onChange={({ target }) => change({ prompt: target.value })}
          />
        </Field>
        <fieldset>
          <legend className="mb-1 font-medium text-list text-secondary">{texts.schedule}</legend>
          <ScheduleSentence draft={draft} onChange={change} />
        </fieldset>
        <div className="grid grid-cols-2 gap-x-4 gap-y-3 border-border border-t pt-4">
          <WorkspaceFields draft={draft} onChange={change} />
          <SkillField draft={draft} onChange={change} />
          <ChannelField draft={draft} onChange={change} task={task} />
          <label className="col-span-2 flex items-start gap-2.5 text-list">
            <input
              type="checkbox"
              className="mt-0.5 size-3.5 shrink-0 accent-accent"
              checked={draft.mailsFound}
              onChange={({ target }) => change({ mailsFound: target.checked })}
            />
            <span>
              {texts.mailsFound}
              <span className="block text-muted text-note">{texts.mailsFoundHint}</span>
            </span>
          </label>
          <Field label={texts.description} htmlFor={`${formId}-description`} className="col-span-2">
            <Input
              id={`${formId}-description`}
              className="text-list"
              value={draft.description}
              onChange={({ target }) => change({ description: target.value })}
            />
          </Field>
        </div>
      </form>
    </Dialog>
  );
}

interface FieldsProps {
  draft: ScheduleDraft;
  onChange: (patch: Partial<ScheduleDraft>) => void;
}

/** Chooses where the task works: in the folder of one of the user's projects, or in a folder of its own. */
function WorkspaceFields({ draft, onChange }: FieldsProps) {
  const { t } = useI18n();
  const texts = useTexts(scheduleTexts);
  const id = useId();
  const projects = useProjectStore((store) => store.projects);
  const users = Object.values(projects).filter(
    (project) =>
      project.kind !== "automation-workspace" && (!project.archived || project.id === draft.projectId),
  );
  const chosen = users.some((project) => project.id === draft.projectId) ? draft.projectId : "";
  const chooseFolder = async () => {
    const path = await openDialog({ directory: true, title: t.folder.selectFolder }).catch(() => undefined);
    if (path) onChange({ workspacePath: path, projectId: "" });
  };
  return (
    <>
      <Field label={texts.project} htmlFor={`${id}-project`}>
        <NativeSelect
          id={`${id}-project`}
          className="h-9 w-full rounded-card"
          value={chosen}
          options={[
            { value: "", label: texts.ownWorkspace },
            ...users.map((project) => ({ value: project.id, label: project.name })),
          ]}
          onChange={(projectId) => onChange({ projectId, workspacePath: "" })}
        />
      </Field>
      {!chosen && (
        <Field
          label={texts.folder}
          htmlFor={`${id}-folder`}
          aside={
            <IconButton label={texts.chooseFolder} size="icon-xs" onClick={chooseFolder}>
              <FolderOpen size={15} />
            </IconButton>
          }
        >
          <Input
            id={`${id}-folder`}
            className="text-list"
            placeholder={texts.folderPlaceholder}
            title={draft.workspacePath}
            value={draft.workspacePath}
            onChange={({ target }) => onChange({ workspacePath: target.value, projectId: "" })}
          />
        </Field>
      )}
    </>
  );
}

/** Offers the skills that are available in the folder in which the task will run. */
function SkillField({ draft, onChange }: FieldsProps) {
  const texts = useTexts(scheduleTexts);
  const id = useId();
  const [names, setNames] = useState<string[]>([]);
  const project = useProjectStore((store) => store.projects[draft.projectId]);
  const folder = project?.workspacePath ?? draft.workspacePath;
  useEffect(() => {
    let isCurrent = true;
    const look = async () => {
      const skills = await runSources().skills(folder || null);
      const usable = skills.filter(({ userInvocable }) => userInvocable !== false);
      if (isCurrent) setNames(usable.map(({ name }) => name));
    };
    // While the user types the folder's path, it changes with each letter. Skills are looked up when he pauses.
    const timer = setTimeout(() => void look(), LOOK_DELAY_MS);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [folder]);
  const offered = [...new Set([draft.skillName, ...names])].filter(Boolean);
  return (
    <Field label={texts.skill} htmlFor={id}>
      <NativeSelect
        id={id}
        className="h-9 w-full rounded-card"
        value={draft.skillName}
        options={[
          { value: "", label: texts.noSkill },
          ...offered.map((name) => ({ value: name, label: name })),
        ]}
        onChange={(skillName) => onChange({ skillName })}
      />
    </Field>
  );
}

function ChannelField({ draft, onChange, task }: FieldsProps & { task: ScheduledTask | undefined }) {
  const texts = useTexts(scheduleTexts);
  const id = useId();
  const channels = useIMChannelStore((store) => store.channels);
  const chosen = draft.outputChannelId;
  const offered = Object.values(channels).filter((channel) => channel.enabled || channel.id === chosen);
  const isMissing = chosen !== "" && !channels[chosen];
  return (
    <Field label={texts.outputChannel} htmlFor={id}>
      <NativeSelect
        id={id}
        className="h-9 w-full rounded-card"
        value={chosen}
        options={[
          { value: "", label: texts.noOutputChannel },
          ...offered.map((channel) => ({ value: channel.id, label: channel.name })),
          ...(isMissing ? [{ value: chosen, label: texts.missingChannel }] : []),
        ]}
        onChange={(outputChannelId) => onChange({ outputChannelId })}
      />
      <ResultRecipients
        channelId={chosen}
        sessionKey={task?.outputChannelId === chosen ? task.outputSessionKey : undefined}
      />
    </Field>
  );
}

function ResultRecipients({
  channelId,
  sessionKey = "",
}: {
  channelId: string;
  sessionKey?: string | undefined;
}) {
  const texts = useTexts(scheduleTexts);
  const channel = useIMChannelStore((store) => store.channels[channelId]);
  const sessions = useIMChannelStore((store) => store.sessions);
  if (!channel) return null;
  const nameOf = ({ id, type, session }: PushTarget) => {
    if (type === "user" || session?.isDirect) return session?.userName || id;
    return session?.chatName || (session ? format(texts.groupWith, { name: session.userName }) : id);
  };
  const session = sessions[sessionKey];
  const targets = session
    ? [{ id: session.chatId, type: "chat" as const, session }]
    : recipientsOf(channel, Object.values(sessions));
  const names = targets.map(nameOf).join(texts.nameSeparator);
  return (
    <p className="wrap-anywhere mt-1 text-muted text-note">
      {names ? format(texts.resultGoesTo, { names }) : texts.resultGoesToNobody}
    </p>
  );
}

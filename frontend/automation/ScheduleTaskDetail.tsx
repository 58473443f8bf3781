import { Pencil, Play, Trash2, X } from "lucide-react";
import { type ReactNode, useRef, useSyncExternalStore } from "react";
import type { ScheduledTask } from "../../shared/schedule.ts";
import { useProjectStore } from "../conversations/projects/projectStore.ts";
import { useIMChannelStore } from "../im/store/channelStore.ts";
import { requestFrontendConfirmation } from "../shell/confirmation/FrontendConfirmationService.ts";
import { format, useTexts } from "../shell/i18n/language.ts";
import { scheduleTexts } from "../shell/i18n/texts/schedule.ts";
import { createLogger } from "../shell/logging/logger.ts";
import { showFailure } from "../shell/toasts/showFailure.ts";
import { Button } from "../shell/ui/Button.tsx";
import { IconButton } from "../shell/ui/IconButton.tsx";
import { useDismissibleLayer } from "../shell/ui/useDismissibleLayer.ts";
import { describeSchedule, formatDateTime } from "./describeSchedule.ts";
import { scheduledTaskRepositoryClient } from "./ScheduledTaskRepositoryClient.ts";
import { ScheduleRunHistory } from "./ScheduleRunHistory.tsx";
import { schedulerEngine } from "./SchedulerEngine.ts";
import { useScheduleStore } from "./scheduleStore.ts";
import { TaskSwitch } from "./TaskSwitch.tsx";

const log = createLogger("ScheduleTaskDetail");

export function ScheduleTaskDetail({ task }: { task: ScheduledTask }) {
  const texts = useTexts(scheduleTexts);
  const layer = useRef<HTMLElement>(null);
  const close = () => useScheduleStore.getState().setSelectedTaskId(undefined);
  useDismissibleLayer(true, layer, close, "[data-task-card]");
  const project = useProjectStore((store) => store.projects[task.projectId]);
  const channels = useIMChannelStore((store) => store.channels);
  const {
    id,
    name,
    description,
    prompt,
    nextRunAt,
    runs,
    totalRuns,
    skillName,
    workspacePath,
    outputChannelId,
  } = task;
  const isRunning = useSyncExternalStore(schedulerEngine.subscribe, () => schedulerEngine.isTaskRunning(id));

  const remove = async () => {
    const isSure = await requestFrontendConfirmation({
      variant: "danger",
      title: format(texts.deleteTitle, { name }),
      message: texts.deleteMessage,
      confirmText: texts.delete,
    });
    if (!isSure) return;
    await scheduledTaskRepositoryClient.remove(id).catch((error) => {
      log.error("failed to delete task:", error);
      showFailure(texts.deleteFailed, error);
    });
  };

  return (
    <aside
      ref={layer}
      aria-label={texts.detail}
      className="absolute inset-y-0 right-0 z-30 flex w-105 max-w-full flex-col rounded-tl-sheet border-border border-t border-l bg-card shadow-menu transition-[translate,opacity] duration-220 ease-out starting:translate-x-2 starting:opacity-0"
    >
      <header className="flex items-start gap-3 px-5 pt-4 pb-3">
        <h2
          title={name}
          className="wrap-anywhere line-clamp-2 min-w-0 flex-1 select-text font-semibold text-h2"
        >
          {name}
        </h2>
        <span className="flex h-7 items-center">
          <TaskSwitch task={task} area="ScheduleTaskDetail" />
        </span>
        <Button
          autoFocus
          variant="ghost"
          size="icon-xs"
          aria-label={texts.close}
          className="-mr-1.5"
          onClick={close}
        >
          <X size={16} />
        </Button>
      </header>
      <div className="flex items-center gap-2 px-5 pb-3">
        <Button
          size="sm"
          // The record also tells of a run that goes on in another browser.
          disabled={isRunning || runs[0]?.status === "running"}
          onClick={() => void schedulerEngine.runNow(id)}
        >
          <Play size={13} />
          {texts.runNow}
        </Button>
        <Button variant="outline" size="sm" onClick={() => useScheduleStore.getState().openEditor(id)}>
          <Pencil size={13} />
          {texts.edit}
        </Button>
        <IconButton label={texts.delete} size="icon-xs" className="ml-auto" onClick={remove}>
          <Trash2 size={14} />
        </IconButton>
      </div>
      <div className="overlay-scroll min-h-0 flex-1 space-y-4 border-border border-t px-5 py-4">
        {description && <p className="wrap-anywhere select-text text-list text-secondary">{description}</p>}
        <section
          // biome-ignore lint/a11y/noNoninteractiveTabindex: a long text is scrolled by keys too
          tabIndex={0}
          aria-label={texts.prompt}
          className="overlay-scroll wrap-anywhere max-h-60 select-text whitespace-pre-wrap rounded-card bg-sunken px-3 py-2 text-list"
        >
          {prompt}
        </section>
        <dl className="grid grid-cols-[auto_1fr] gap-x-4 gap-y-1 text-list">
          <Fact label={texts.schedule}>{describeSchedule(task, texts)}</Fact>
          <Fact label={texts.nextRun}>
            {nextRunAt === undefined ? texts.noNextRun : formatDateTime(nextRunAt)}
          </Fact>
          {skillName && <Fact label={texts.skill}>{skillName}</Fact>}
          {project && project.kind !== "automation-workspace" && (
            <Fact label={texts.project}>{project.name}</Fact>
          )}
          <Fact label={texts.folder}>{workspacePath}</Fact>
          {outputChannelId && (
            <Fact label={texts.outputChannel}>{channels[outputChannelId]?.name ?? texts.missingChannel}</Fact>
          )}
        </dl>
        <section>
          <h3 className="mb-1 flex items-baseline justify-between font-medium text-list">
            {texts.history}
            {totalRuns > 0 && (
              <span className="font-normal text-muted text-note tabular-nums">
                {format(texts.totalRuns, { count: totalRuns })}
              </span>
            )}
          </h3>
          <ScheduleRunHistory runs={runs} />
        </section>
      </div>
    </aside>
  );
}

function Fact({ label, children }: { label: string; children: ReactNode }) {
  return (
    <>
      <dt className="text-muted">{label}</dt>
      <dd className="wrap-anywhere min-w-0 select-text tabular-nums">{children}</dd>
    </>
  );
}

/*
 * Lets the user move the companies found by ticked rules to the trash, and later restore or purge
 * such a job. The preview supplies both the rule counts and the recent jobs; moving, restoring and
 * purging run through `change`, which then reloads the preview and tells the parent, so that both
 * can show the new numbers. Moving and purging ask for confirmation first, restoring does not.
 */
import { ShieldCheck } from "lucide-react";
import { useState } from "react";
import type { LeadCleanupJob } from "../../../shared/leads/cleanup.ts";
import { requestFrontendConfirmation } from "../../shell/confirmation/FrontendConfirmationService.ts";
import { format, useTexts } from "../../shell/i18n/language.ts";
import { leadTexts } from "../../shell/i18n/texts/leads.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { EmptyState } from "../../shell/ui/EmptyState.tsx";
import { ErrorState } from "../../shell/ui/ErrorState.tsx";
import { LoadingState } from "../../shell/ui/LoadingState.tsx";
import { FailureLine, TickBox } from "../controls.tsx";
import { leadManagementClient } from "../leadManagementClient.ts";
import { useAnswer } from "../useAnswer.ts";
import { formatCount, formatLeadDateTime, joinParts, leadFailureText, withCount } from "../vocabulary.ts";

/**
 * Shared by the preview and the execution: with different values, the confirmed count would not
 * describe what is moved.
 */
const STALE_DAYS = 180;

/**
 * Defined outside the component, so `useAnswer` receives the same function on each render.
 */
const askPreview = () => leadManagementClient.previewCleanup(STALE_DAYS);

/** The cleanup rules and the trash. Companies can be deleted for good only here. */
export function LeadCleanupPanel({ onBack, onChanged }: { onBack: () => void; onChanged: () => unknown }) {
  const { cleanup, cleanupRules, cleanupStatus, common } = useTexts(leadTexts);
  const { value: preview, error: loadError, isLoading, reload } = useAnswer(askPreview);
  /** The ticked rules in the order of ticking, because what several rules find is stored under the first of them. */
  const [ticked, setTicked] = useState<string[]>([]);
  const [isChanging, setChanging] = useState(false);
  const [failure, setFailure] = useState("");
  const isBusy = isLoading || isChanging;

  // Runs one change while `isBusy` is set. A rejection from `reload` or `onChanged` ends in the
  // same message as a failed action, so a message does not prove that nothing was changed.
  async function change(action: () => Promise<unknown>) {
    setChanging(true);
    setFailure("");
    try {
      await action();
      await Promise.all([reload(), onChanged()]);
    } catch (error) {
      setFailure(leadFailureText(error));
    }
    setChanging(false);
  }

  // The question is asked inside `change`, so the panel is busy from the click until the answer,
  // and a refusal still reloads the preview.
  const moveToTrash = () =>
    change(async () => {
      // Counts again, because the agent may have added or changed customers since this panel was loaded.
      const { rules } = await askPreview();
      // Adds up the fresh counts of the ticked rules: with A at 12, B at 40 and C at 3, ticking A
      // and C asks about 15.
      const count = rules.reduce((sum, { rule, count }) => sum + (ticked.includes(rule) ? count : 0), 0);
      const isAgreed = await requestFrontendConfirmation({
        title: cleanup.confirmTitle,
        message: withCount(cleanup.confirmMessage, count),
        confirmText: common.moveToTrash,
        variant: "danger",
      });
      if (!isAgreed) return;
      await leadManagementClient.executeCleanup({ rules: ticked, staleDays: STALE_DAYS });
      // Reached only after a successful execution; after a refusal or a failure the ticks stay for
      // another try.
      setTicked([]);
    });

  async function purge(job: LeadCleanupJob) {
    const question = {
      title: cleanup.purgeConfirmTitle,
      message: withCounts(cleanup.purgeConfirmMessage, job),
    };
    // Asked before `change`, unlike in `moveToTrash`: a refusal leaves the panel as it is, without
    // a reload.
    if (!(await requestFrontendConfirmation({ ...question, confirmText: cleanup.purge, variant: "danger" })))
      return;
    await change(() => leadManagementClient.purgeCleanup(job.id));
  }

  // A job without names has its counts as the headline; the second line then leaves them out, so
  // they do not appear twice. The status `completed` is worded as being in the trash, and only
  // such a job offers restore and purge.
  const drawJob = (job: LeadCleanupJob) => (
    <li key={job.id} className="flex min-h-14 items-center gap-2 border-border border-b">
      <div className="min-w-0 flex-1 text-list tabular-nums">
        <p className="truncate">
          {job.names.join(common.listSeparator) || withCounts(cleanup.jobSummary, job)}
        </p>
        <p className="text-muted text-note">
          {joinParts(
            job.names.length > 0 ? withCounts(cleanup.jobSummary, job) : null,
            formatLeadDateTime(job.createdAt),
            cleanupStatus[job.status === "completed" ? "inTrash" : job.status],
          )}
        </p>
      </div>
      {job.status === "completed" && (
        <>
          <Button
            variant="outline"
            size="sm"
            onClick={() => change(() => leadManagementClient.restoreCleanup(job.id))}
          >
            {cleanup.restore}
          </Button>
          <Button
            variant="ghost"
            size="sm"
            className="text-danger hover:text-danger"
            disabled={isBusy}
            onClick={() => purge(job)}
          >
            {cleanup.purge}
          </Button>
        </>
      )}
    </li>
  );

  const drawLists = () => {
    // Checked before the preview, so a load error replaces the lists even if a preview is at hand.
    if (loadError) return <ErrorState title={common.loadFailed} detail={loadError} onRetry={reload} />;
    if (!preview) return <LoadingState className="px-0" />;
    // Ticking appends and unticking filters, which keeps the order: ticking B, then A, gives [B,
    // A]; unticking B and ticking it again gives [A, B].
    return (
      <>
        {preview.rules.map(({ rule, count }) => (
          <TickBox
            key={rule}
            labelClassName="gap-3 border-border border-b py-2.5"
            checked={ticked.includes(rule)}
            onChange={(checked) =>
              setTicked(checked ? [...ticked, rule] : ticked.filter((other) => other !== rule))
            }
          >
            <span
              className={`grid flex-1 grid-cols-[1fr_auto] font-medium ${count === 0 ? "text-muted" : ""}`}
            >
              <span>{cleanupRules[rule].name}</span>
              <span className="tabular-nums">{formatCount(count)}</span>
              <span className="font-normal text-muted text-note">{cleanupRules[rule].about}</span>
            </span>
          </TickBox>
        ))}
        <h3 className="mt-7 mb-1 flex items-center gap-1.5 font-semibold">
          <ShieldCheck size={15} className="text-muted" />
          {cleanup.recentJobs}
        </h3>
        {preview.recentJobs.length > 0 ? (
          <ul>{preview.recentJobs.map(drawJob)}</ul>
        ) : (
          <EmptyState title={cleanup.noRecords} />
        )}
      </>
    );
  };

  return (
    <div className="overlay-scroll min-h-0 flex-1 border-border border-t">
      <div className="mx-auto max-w-170 px-5 pt-3 pb-10">
        <Button variant="ghost" className="-ml-2 px-2 font-normal" onClick={onBack}>
          ← {cleanup.back}
        </Button>
        <div className="my-2 flex items-center justify-between gap-4">
          <div>
            <h2 className="font-semibold text-h2">{cleanup.title}</h2>
            <p className="text-list text-muted">{cleanup.subtitle}</p>
          </div>
          <Button disabled={ticked.length === 0 || isBusy || !!loadError} onClick={moveToTrash}>
            {common.moveToTrash}
          </Button>
        </div>
        <FailureLine message={failure} className="sticky top-2" />
        {drawLists()}
      </div>
    </div>
  );
}

/**
 * The translated templates have to use the placeholder names `companies` and `tasks`, since the
 * numbers are filled in under these.
 */
function withCounts(template: string, job: LeadCleanupJob): string {
  return format(template, {
    companies: formatCount(job.affectedCompanies),
    tasks: formatCount(job.affectedTasks),
  });
}

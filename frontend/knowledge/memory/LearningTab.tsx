/*
 * Lists the lessons returned by the host and lets the user delete one after confirming. A click on
 * a row stores the lesson in `asked`, which opens the dialog; confirming sends its ID to the host,
 * and the list is then loaded again whatever the outcome. A failed deletion keeps the dialog open
 * with the reason in it, while a failed load replaces the list with an error and a retry button.
 */
import { Sparkles, Trash2 } from "lucide-react";
import { useCallback, useEffect, useState } from "react";
import { type LearningRecordPage, listLessons, removeLesson } from "../../../shared/api/memory.ts";
import type { LearningRecord } from "../../../shared/memory.ts";
import { InlineNotice } from "../../settings/views/InlineNotice.tsx";
import { callRoute } from "../../shell/api/localApi.ts";
import { useI18n, useTexts } from "../../shell/i18n/language.ts";
import { memoryTexts } from "../../shell/i18n/texts/memory.ts";
import { failureText } from "../../shell/toasts/showFailure.ts";
import { ConfirmDialog } from "../../shell/ui/ConfirmDialog.tsx";
import { EmptyState } from "../../shell/ui/EmptyState.tsx";
import { ErrorState } from "../../shell/ui/ErrorState.tsx";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import { ErrorNotice, HintLine, MemoryRow, MemoryTableSkeleton, RowFrame } from "./rows.tsx";

/**
 * Only page 1 is requested, so this is also the number of lessons the tab asks for in total.
 */
const LEARNING_PAGE_SIZE = 50;

/**
 * Maps a lesson's category to a key of memoryTexts and the colour of its dot. The class names are
 * written out in full because Tailwind finds them by scanning the source text. Two categories
 * share a colour, so the label has to tell them apart.
 */
const CATEGORIES = {
  correction: { label: "categoryCorrection", dot: "bg-warning" },
  "tool-quirk": { label: "categoryToolQuirk", dot: "bg-[#6366f1]" },
  convention: { label: "categoryConvention", dot: "bg-muted" },
  insight: { label: "categoryInsight", dot: "bg-success" },
  other: { label: "categoryLearning", dot: "bg-muted" },
} as const;

/** The lessons that the agent has drawn from its conversations, the newest first. The user can only delete them. */
export function LearningTab() {
  const { t } = useI18n();
  const texts = useTexts(memoryTexts);
  // Both fields share one state, so each answer replaces the other kind: a successful retry also
  // clears the failure. With neither set, the first answer is still awaited.
  const [{ lessons, loadFailure }, setLoaded] = useState<{
    lessons?: LearningRecordPage;
    loadFailure?: string;
  }>({});
  // The lesson whose deletion the user is being asked about. The dialog is open as long as it is
  // set.
  const [asked, setAsked] = useState<LearningRecord>();
  const [isDeleting, setDeleting] = useState(false);
  const [error, setError] = useState("");

  // Failures end up in the state instead of being thrown, so `remove` can await this and still
  // reach its last lines. The old list stays visible until the answer comes.
  const load = useCallback(async () => {
    try {
      setLoaded({ lessons: await callRoute(listLessons, { page: 1, pageSize: LEARNING_PAGE_SIZE }) });
    } catch (failure) {
      setLoaded({ loadFailure: failureText(failure) });
    }
  }, []);
  // `void` keeps the promise from being returned, since React would take a returned value for a
  // cleanup function.
  useEffect(() => void load(), [load]);

  // An earlier error must be cleared first, because the dialog shows it in place of the question.
  function ask(lesson: LearningRecord) {
    setError("");
    setAsked(lesson);
  }

  async function remove({ id }: LearningRecord) {
    setDeleting(true);
    // Turns the outcome into a text, with "" for success. The fallback text matters: a failure
    // without a message would otherwise count as a success and close the dialog.
    const failure = await callRoute(removeLesson, { id }).then(
      () => "",
      (refusal) => failureText(refusal) || texts.deleteFailed,
    );
    // Loaded again even if the deletion has failed: the file may have changed, and with it the IDs of the lessons.
    await load();
    setError(failure);
    // After a failure the lesson stays in `asked`, so confirming again repeats the request with
    // the same ID.
    if (!failure) setAsked(undefined);
    setDeleting(false);
  }

  function body() {
    if (loadFailure !== undefined)
      return <ErrorState title={texts.loadFailed} detail={loadFailure} onRetry={load} />;
    if (!lessons) return <MemoryTableSkeleton />;
    if (lessons.list.length === 0) {
      const icon = <Sparkles size={22} />;
      return (
        <EmptyState icon={icon} title={texts.emptyLearningTitle} hint={texts.emptyLearningDescription} />
      );
    }
    return (
      <ul className="divide-y divide-border">
        {lessons.list.map((lesson) => (
          <LearningRow key={lesson.id} lesson={lesson} onDelete={() => ask(lesson)} />
        ))}
      </ul>
    );
  }

  // `|| undefined` hides a total of 0, which HintLine would print. The comparison with `false`
  // keeps the warning away while nothing is loaded and the value is still undefined.
  return (
    <div className="space-y-3">
      <HintLine hint={texts.tabLearningHint} count={lessons?.total || undefined} />
      {error && <ErrorNotice>{error}</ErrorNotice>}
      {lessons?.status.reviewEnabled === false && (
        <InlineNotice tone="warning">{texts.learningPaused}</InlineNotice>
      )}
      <RowFrame>{body()}</RowFrame>
      <ConfirmDialog
        open={asked !== undefined}
        variant="danger"
        title={texts.deleteTitle}
        message={error || texts.deleteMessage}
        confirmText={t.common.delete}
        cancelText={t.common.cancel}
        busy={isDeleting}
        busyText={texts.deleting}
        onConfirm={() => asked && void remove(asked)}
        onCancel={() => setAsked(undefined)}
      />
    </div>
  );
}

function LearningRow({ lesson, onDelete }: { lesson: LearningRecord; onDelete: () => void }) {
  const texts = useTexts(memoryTexts);
  // Every category a lesson can have needs an entry in CATEGORIES, as destructuring a missing one
  // would throw here.
  const { label, dot } = CATEGORIES[lesson.category];
  return (
    <MemoryRow
      text={lesson.content}
      date={lesson.updatedAt ?? lesson.createdAt}
      label={
        <span className="flex items-center gap-1.5">
          <span className={`size-1.5 rounded-full ${dot}`} />
          {texts[label]}
        </span>
      }
      actions={
        <IconButton
          label={texts.deleteLearning}
          size="icon-xs"
          className="hover:text-danger"
          onClick={onDelete}
        >
          <Trash2 size={14} />
        </IconButton>
      }
    />
  );
}

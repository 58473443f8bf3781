/*
 * Shows the recorded changes to a skill as a list of turns; opening one shows a diff for each file
 * and a button to undo the turn. The modal reads the history and carries out the undoing through
 * skillHistory.ts, while a row only reports clicks and keeps its own busy state. After an undo the
 * history is read again, so the new entry for it appears. Diffs are worked out only once a row is
 * opened.
 */
import { ChevronDown, ChevronRight, Clock, LoaderCircle, Undo2 } from "lucide-react";
import { useCallback, useState } from "react";
import type { SkillDefinition } from "../../../shared/skills/SkillDefinition.ts";
import type { SkillHistoryEntry, SkillHistoryFileChange } from "../../../shared/skills/skillHistory.ts";
import { format, useTexts } from "../../shell/i18n/language.ts";
import { skillReviewTexts } from "../../shell/i18n/texts/skillReview.ts";
import { showFailure } from "../../shell/toasts/showFailure.ts";
import { Badge } from "../../shell/ui/Badge.tsx";
import { Button } from "../../shell/ui/Button.tsx";
import { EmptyState } from "../../shell/ui/EmptyState.tsx";
import { LoadingState } from "../../shell/ui/LoadingState.tsx";
import { refreshDiscovery } from "../discovery/discoveryStore.ts";
import { timeSpan } from "../drafts/timeSpan.ts";
import { showSuccess } from "../items/feedback.ts";
import { DetailDialog } from "../items/parts.tsx";
import { useLoaded } from "../useLoaded.ts";
import { diffOfChange, readHistory, revertTurn } from "./skillHistory.ts";

/** What the agent has changed in a skill, turn by turn. */
export function SkillHistoryModal({
  skill: { name, skillDir },
  onClose,
}: {
  skill: SkillDefinition;
  onClose: () => void;
}) {
  const texts = useTexts(skillReviewTexts);
  // useCallback keeps the loader the same function until skillDir changes, so a mere redraw
  // doesn't hand useLoaded a new one.
  const { value, error, reload } = useLoaded(useCallback(() => readHistory(skillDir), [skillDir]));
  // A failed read is shown as an empty history. An undefined value means that it is still loading.
  const entries = error ? [] : value;
  // Holds one turn ID, so opening a row closes the one that was open.
  const [openId, setOpenId] = useState<string>();

  // Undoing can succeed in part. With 2 files restored and one failed, the failure message names
  // the restored count first and then the failed file with its reason; with none restored, it
  // lists only the failures. Discovery is refreshed in either case, since files may have changed.
  const revert = async (entry: SkillHistoryEntry) => {
    const { restored, failed } = await revertTurn(skillDir, entry);
    await refreshDiscovery();
    const restoredText = format(texts.historyRevertRestoredFiles, { count: restored });
    if (failed.length === 0) showSuccess(texts.historyRevertSuccess, restoredText);
    else
      showFailure(texts.historyRevertFailed, [...(restored > 0 ? [restoredText] : []), ...failed].join("; "));
    setOpenId(undefined);
    reload();
  };

  return (
    <DetailDialog
      icon={<Clock size={18} className="shrink-0 text-muted" />}
      title={`${texts.historyModalTitle} — ${name}`}
      onClose={onClose}
    >
      {!entries && <LoadingState />}
      {entries?.length === 0 && <EmptyState title={texts.historyEmpty} />}
      <ul className="space-y-2">
        {entries?.map((entry) => (
          <HistoryRow
            key={entry.turnId}
            skillDir={skillDir}
            entry={entry}
            isOpen={openId === entry.turnId}
            onToggle={() => setOpenId(openId === entry.turnId ? undefined : entry.turnId)}
            onRevert={() => revert(entry)}
          />
        ))}
      </ul>
    </DetailDialog>
  );
}

interface HistoryRowProps {
  skillDir: string;
  entry: SkillHistoryEntry;
  isOpen: boolean;
  onToggle: () => void;
  /**
   * The promise has to last until the undo is done, because the row keeps its button locked for
   * that long.
   */
  onRevert: () => Promise<void>;
}

/**
 * Draws one turn. Entries that are themselves an undo show no summary and get no undo button, so
 * the user can't revert a revert from here.
 */
function HistoryRow({
  skillDir,
  entry: { ts, op, files, summary },
  isOpen,
  onToggle,
  onRevert,
}: HistoryRowProps) {
  const texts = useTexts(skillReviewTexts);
  const [isReverting, setIsReverting] = useState(false);
  // The age is worked out at drawing and doesn't tick on by itself. A turn from 26 hours ago gives
  // 1 day, as 26 / 24 rounds to 1; one from 400 milliseconds ago gives 0 seconds.
  const { unit, count } = timeSpan(Date.now() - ts);
  const Chevron = isOpen ? ChevronDown : ChevronRight;
  // The button is locked before the work starts, so a second click can't undo the same turn twice
  // at once. It is released after a failure too.
  const revert = () => {
    setIsReverting(true);
    void onRevert().finally(() => setIsReverting(false));
  };
  // A single changed file is named by its path, several only by their number. The diff blocks are
  // mounted only while the row is open, which is what delays their loading.
  return (
    <li className="rounded-card border border-border text-list">
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={onToggle}
        className="flex h-10 w-full items-center gap-2.5 rounded-card px-3 text-left hover:bg-hover"
      >
        <Chevron size={15} className="shrink-0 text-muted" />
        <span className="min-w-20 shrink-0 text-muted">{format(texts.ago[unit], { n: count })}</span>
        <span className="shrink-0 font-medium">{texts.operations[op]}</span>
        <span className="truncate text-secondary">
          {files.length === 1 ? files[0]?.relPath : format(texts.historyFileCount, { count: files.length })}
        </span>
        {op !== "revert" && <span className="min-w-0 flex-1 truncate text-muted">{summary}</span>}
      </button>
      {isOpen && (
        <div className="space-y-3 px-3 pt-1 pb-3">
          {files.map((change) => (
            <FileDiffBlock key={change.relPath} skillDir={skillDir} change={change} />
          ))}
          {op !== "revert" && (
            <Button variant="outline" disabled={isReverting} onClick={revert}>
              {isReverting ? <LoaderCircle size={15} className="animate-spin" /> : <Undo2 size={15} />}
              {texts.historyRevert}
            </Button>
          )}
        </div>
      )}
    </li>
  );
}

const ACTION_TONES = { modified: "accent", created: "success", removed: "danger" } as const;

/**
 * Loads and shows the diff of one file, comparing the copy kept before the change with the file as
 * it is now. Later changes to the file therefore show up here as well.
 */
function FileDiffBlock({ skillDir, change }: { skillDir: string; change: SkillHistoryFileChange }) {
  const texts = useTexts(skillReviewTexts);
  const { value: lines, error } = useLoaded(
    useCallback(() => diffOfChange(skillDir, change), [skillDir, change]),
  );
  // Without lines to show, one line stands in: the error if there is one, the "no difference" text
  // for a loaded but empty diff, or "…" while loading. An empty line becomes a no-break space,
  // since an empty block would have no height.
  return (
    <div>
      <p className="mb-1.5 flex items-center gap-2">
        <Badge tone={ACTION_TONES[change.action]}>{texts.actions[change.action]}</Badge>
        <span className="truncate font-mono text-note">{change.relPath}</span>
      </p>
      <pre
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it
        tabIndex={0}
        className="overlay-scroll max-h-72 select-text whitespace-pre-wrap break-words rounded-row border border-border font-mono text-note"
      >
        {(lines?.length ? lines : [error ?? (lines ? texts.noDiff : "…")]).map((line, place) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a line is what stands at its place
          <span key={place} className={`block px-2.5 ${diffLineClass(line)}`}>
            {line || "\u00a0"}
          </span>
        ))}
      </pre>
    </div>
  );
}

/**
 * Colours a line by its first characters. This works because diffOfChange has cut off the head,
 * whose "---" and "+++" lines would otherwise look like removed and added text.
 */
function diffLineClass(line: string): string {
  if (line.startsWith("@@")) return "bg-sunken text-muted";
  if (line.startsWith("+")) return "bg-success-soft text-success";
  return line.startsWith("-") ? "bg-danger-soft text-danger" : "text-secondary";
}

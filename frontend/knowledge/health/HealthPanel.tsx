/*
 * Shows the result of the knowledge base's health check as errors and suggestions, with a button
 * that prepares a repair by chat. `HealthPanel` takes the report from the knowledge store, has
 * `findingsOf` turn it into lines of text and sorts these into two groups of issues.
 * `HealthSection` draws a group and `HealthItem` one expandable issue in it. The totals at the top
 * are counted from the same lists as the rows, so the two agree.
 */
import { ChevronDown, CircleCheck, RefreshCw, Sparkles } from "lucide-react";
import { useState } from "react";
import type { KnowledgeLintReport } from "../../../shared/knowledge/records.ts";
import { navigateToChatWithInput } from "../../chat/openConversation.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { classNames } from "../../shell/classNames.ts";
import { format, useTexts } from "../../shell/i18n/language.ts";
import { knowledgeBaseTexts } from "../../shell/i18n/texts/knowledgeBase.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { EmptyState } from "../../shell/ui/EmptyState.tsx";
import { ErrorState } from "../../shell/ui/ErrorState.tsx";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import { checkHealth, useKnowledgeStore } from "../knowledgeStore.ts";
import { Spinner } from "../Spinner.tsx";
import { findingsOf, repairRequest } from "./findings.ts";

/**
 * Limits the rows of an open item: 45 values give 30 rows and a last row that counts the other 15.
 */
const LISTED_VALUES = 30;

/**
 * Decides only the colours of a section and its items.
 */
type Tone = "error" | "suggestion";

/**
 * One kind of finding, with a line of text in `values` for each case. An issue with no values is
 * still built, and is left out when the section is drawn.
 */
interface Issue {
  title: string;
  hint: string;
  values: string[];
}

/** Puts a request for repairs into the composer of a new conversation. The user sends it himself. */
function repairKnowledgeByChat(report: KnowledgeLintReport): void {
  // The request gives the full number of each kind but names at most twelve values, so it can name
  // fewer than an open item lists here.
  navigateToChatWithInput(repairRequest(report));
  useChatStore.getState().setPendingAutoSkill("wiki");
}

export function HealthPanel() {
  const texts = useTexts(knowledgeBaseTexts).local;
  const { value: report, failure } = useKnowledgeStore((state) => state.lint);
  // Comes before the report, so a failed check is shown even if an earlier report is still in the
  // store. The retry calls the same function as the recheck button.
  if (failure !== undefined) {
    return <ErrorState title={texts.checkFailed} detail={failure} onRetry={checkHealth} className="flex-1" />;
  }
  // With neither a failure nor a report, the check counts as still running.
  if (!report) return <Spinner label={texts.checking} className="flex-1" />;

  const findings = findingsOf(report);
  // The place in one of these two lists decides the colour of an issue and the total that it adds
  // to. To move a kind of finding from one group to the other, move its entry.
  const errors: Issue[] = [
    { title: texts.issueBrokenLinksTitle, hint: texts.issueBrokenLinksHint, values: findings.brokenLinks },
    { title: texts.issueEvidenceTitle, hint: texts.issueEvidenceHint, values: findings.missingFiles },
    { title: texts.issueIndexTitle, hint: texts.issueIndexHint, values: findings.indexIssues },
  ];
  const suggestions: Issue[] = [
    { title: texts.issuePendingTitle, hint: texts.issuePendingHint, values: findings.pending },
    { title: texts.issueLinksTitle, hint: texts.issueLinksHint, values: findings.orphans },
    { title: texts.issueSourceTitle, hint: texts.issueSourceHint, values: findings.withoutSources },
  ];
  // Decides between the repair button and the message that all is done. The suspects in
  // `report.evidence` are not part of the findings, so they do not count here; only the text of
  // the repair request mentions them.
  const hasIssues = countOf([...errors, ...suggestions]) > 0;
  // One broken link and 20 orphan pages give 1 error and 20 suggestions.
  const counts = [
    format(texts.errorCount, { count: countOf(errors) }),
    format(texts.suggestionCount, { count: countOf(suggestions) }),
  ];
  return (
    <div className="overlay-scroll min-h-0 flex-1 px-6 py-8">
      <div className="mx-auto max-w-160 space-y-6">
        <div className="flex items-start justify-between gap-4">
          <div>
            <h2 className="font-semibold text-h2">{texts.organizeTitle}</h2>
            <p className="mt-0.5 text-list text-secondary tabular-nums">
              {hasIssues ? counts.join(" · ") : texts.noIssues}
            </p>
          </div>
          <IconButton label={texts.recheck} onClick={checkHealth}>
            <RefreshCw size={16} />
          </IconButton>
        </div>
        <HealthSection title={texts.errorsTitle} tone="error" issues={errors} />
        <HealthSection title={texts.suggestionsTitle} tone="suggestion" issues={suggestions} />
        {hasIssues ? (
          <div className="flex items-center gap-4 rounded-card bg-accent-soft p-4">
            <div className="min-w-0 flex-1">
              <h3 className="font-medium text-body">{texts.improveTitle}</h3>
              <p className="text-list text-secondary">{texts.improveDesc}</p>
            </div>
            <Button onClick={() => repairKnowledgeByChat(report)}>
              <Sparkles size={14} />
              {texts.startOrganize}
            </Button>
          </div>
        ) : (
          <EmptyState
            icon={<CircleCheck size={32} strokeWidth={1.5} className="text-success" />}
            title={texts.allDoneTitle}
            hint={texts.allDoneDesc}
            className="rounded-card border border-border bg-card"
          />
        )}
        <p className="text-center text-muted text-note tabular-nums">
          {format(texts.pageCount, { count: report.pageCount })}
        </p>
      </div>
    </div>
  );
}

/**
 * Adds up the values and not the issues: three issues with 1, 0 and 4 values count as 5. An empty
 * list gives 0.
 */
function countOf(issues: Issue[]): number {
  return issues.reduce((sum, { values }) => sum + values.length, 0);
}

function HealthSection({ title, tone, issues }: { title: string; tone: Tone; issues: Issue[] }) {
  // Without findings the heading goes too, so a report with no issues leaves neither section on
  // the page.
  if (countOf(issues) === 0) return null;
  return (
    <section>
      <h3
        className={classNames("mb-2 font-medium text-list", tone === "error" ? "text-danger" : "text-muted")}
      >
        {title}
      </h3>
      <div className="divide-y divide-border overflow-hidden rounded-card border border-border bg-card">
        {issues.map(
          (issue) => issue.values.length > 0 && <HealthItem key={issue.title} tone={tone} {...issue} />,
        )}
      </div>
    </section>
  );
}

/**
 * Each item keeps its own open state and starts closed, so several can be open at once. The badge
 * shows the number of all values, even where the list below is cut off.
 */
function HealthItem({ title, hint, values, tone }: Issue & { tone: Tone }) {
  const texts = useTexts(knowledgeBaseTexts).local;
  const [isOpen, setIsOpen] = useState(false);
  // Zero or negative when all values fit: 12 values give -18. The last row is therefore drawn only
  // above zero.
  const unlisted = values.length - LISTED_VALUES;
  return (
    <div>
      <button
        type="button"
        aria-expanded={isOpen}
        className="flex w-full items-center gap-3 px-4 py-3 text-left -outline-offset-2 hover:bg-hover/50"
        onClick={() => setIsOpen(!isOpen)}
      >
        <span
          className={classNames(
            "grid h-7 min-w-7 shrink-0 place-items-center rounded-full px-1.5 font-medium text-note tabular-nums",
            tone === "error" ? "bg-danger-soft text-danger" : "bg-hover text-secondary",
          )}
        >
          {values.length}
        </span>
        <span className="min-w-0 flex-1">
          <span className="block font-medium text-list">{title}</span>
          <span className="block text-muted text-note">{hint}</span>
        </span>
        <ChevronDown
          size={16}
          className={classNames("shrink-0 text-muted transition-transform", isOpen && "rotate-180")}
        />
      </button>
      {isOpen && (
        <ul className="wrap-anywhere select-text space-y-1 pt-1 pr-4 pb-3 pl-14 text-list text-secondary">
          {values.slice(0, LISTED_VALUES).map((value, place) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a page is listed once for each of its faults
            <li key={place}>{value}</li>
          ))}
          {unlisted > 0 && <li className="text-muted">{format(texts.moreItems, { count: unlisted })}</li>}
        </ul>
      )}
    </div>
  );
}

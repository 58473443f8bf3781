import { ChevronRight, MapPin, Search } from "lucide-react";
import type { LeadSearchTask } from "../../../shared/leads/searchTasks.ts";
import { classNames } from "../../shell/classNames.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { leadTexts } from "../../shell/i18n/texts/leads.ts";
import { Badge } from "../../shell/ui/Badge.tsx";
import { EmptyState } from "../../shell/ui/EmptyState.tsx";
import { Line } from "../controls.tsx";
import { leadManagementClient } from "../leadManagementClient.ts";
import { PagedList } from "../PagedList.tsx";
import { usePagedAnswer } from "../useAnswer.ts";
import {
  batchTitle,
  formatFullTime,
  formatLeadDateTime,
  formatRegion,
  sourceLabel,
  withCount,
} from "../vocabulary.ts";

const GRID =
  "grid w-full min-w-215 grid-cols-[minmax(260px,1fr)_150px_150px_100px_110px_16px] items-center gap-x-2 border-border border-b px-5";
const SHOWN_KEYWORDS = 3;

const askBatches = (cursor?: string) => leadManagementClient.listTasks({ cursor });

export function LeadBatchList({ onOpen }: { onOpen: (batch: LeadSearchTask) => void }) {
  const { batch } = useTexts(leadTexts);
  const list = usePagedAnswer(askBatches);
  const empty = (
    <EmptyState icon={<Search size={28} />} title={batch.empty} hint={batch.emptyHint} fillsPage />
  );
  return (
    <div className="overlay-scroll min-h-0 flex-1 border-border border-t">
      {list.isLoading && <span className="sr-only">{batch.loading}</span>}
      <PagedList list={list} empty={empty}>
        {(tasks) => (
          <>
            <div className={`${GRID} sticky top-0 h-9 bg-surface text-muted text-note`}>
              {[
                batch.colTask,
                batch.colRegion,
                batch.colSource,
                batch.colCompanies,
                batch.colDiscoveredAt,
              ].map((heading) => (
                <span key={heading}>{heading}</span>
              ))}
            </div>
            {tasks.map((task) => (
              <BatchRow key={task.id} task={task} onOpen={() => onOpen(task)} />
            ))}
          </>
        )}
      </PagedList>
    </div>
  );
}

function BatchRow({ task, onOpen }: { task: LeadSearchTask; onOpen: () => void }) {
  const { batch, common } = useTexts(leadTexts);
  const { keywords, companyCount, contactCount, startedAt } = task;
  const chips =
    keywords.length > 0 ? keywords.slice(0, SHOWN_KEYWORDS) : [task.userRequest || batch.noKeywords];
  const sources = task.sources.length > 0 ? task.sources.map(sourceLabel) : [sourceLabel(null)];
  return (
    <button
      type="button"
      className={`${GRID} min-h-18 text-left text-list text-secondary -outline-offset-2 hover:bg-sunken`}
      onClick={onOpen}
    >
      <span className="min-w-0 pr-4">
        <Line text={batchTitle(task)} className="font-medium text-body text-primary" />
        <span className="mt-0.5 flex gap-1">
          {chips.map((chip) => (
            <Badge key={chip} className="min-w-0 shrink">
              <Line text={chip} />
            </Badge>
          ))}
          {keywords.length > SHOWN_KEYWORDS && <Badge>+{keywords.length - SHOWN_KEYWORDS}</Badge>}
        </span>
      </span>
      <span className="flex items-center gap-1">
        <MapPin size={13} className="shrink-0 text-faint" />
        <Line text={formatRegion(task.region) || common.noRegion} />
      </span>
      <span className="truncate" title={sources.join(common.listSeparator)}>
        {sources.slice(0, 2).join(common.listSeparator)}
      </span>
      <span className="grid tabular-nums">
        <span
          className={classNames(
            companyCount === 0 && task.status !== "running" ? "text-muted" : "font-medium text-primary",
          )}
        >
          {withCount(batch.companyCount, companyCount)}
        </span>
        {contactCount > 0 && (
          <span className="text-muted text-note">{withCount(batch.contactCount, contactCount)}</span>
        )}
      </span>
      <span className="text-muted text-note tabular-nums" title={formatFullTime(startedAt)}>
        {formatLeadDateTime(startedAt)}
      </span>
      <ChevronRight size={15} className="text-faint" />
    </button>
  );
}

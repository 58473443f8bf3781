import { useCallback } from "react";
import type { CompanySourceItem } from "../../../shared/leads/companyDetail.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { leadTexts } from "../../shell/i18n/texts/leads.ts";
import { EmptyState } from "../../shell/ui/EmptyState.tsx";
import { Line } from "../controls.tsx";
import { leadManagementClient } from "../leadManagementClient.ts";
import { PagedList } from "../PagedList.tsx";
import { usePagedAnswer } from "../useAnswer.ts";
import { formatFullTime, formatRegion, joinParts, sourceLabel } from "../vocabulary.ts";

/** False if the entry looks like the one before it, because one search found the company in several records. */
function isNewSearch(
  source: CompanySourceItem,
  index: number,
  sources: readonly CompanySourceItem[],
): boolean {
  const before = sources[index - 1];
  const shown = (item: CompanySourceItem) => [
    item.sourceChannel,
    item.searchKeyword,
    item.searchRegion,
    item.userRequest,
    formatFullTime(item.observedAt),
  ];
  return before === undefined || shown(source).join("\n") !== shown(before).join("\n");
}

/** Which searches have found the company. */
export function SourcesTab({ companyId }: { companyId: string }) {
  const { drawer } = useTexts(leadTexts);
  const list = usePagedAnswer(
    useCallback(
      (cursor?: string) => leadManagementClient.listCompanySources(companyId, { limit: 30, cursor }),
      [companyId],
    ),
  );
  return (
    <PagedList list={list} empty={<EmptyState title={drawer.noSources} />}>
      {(sources) => (
        <ul className="divide-y divide-border">
          {sources.filter(isNewSearch).map((source, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: records have no id, and the list only grows at its end
            <li key={index} className="px-5 py-3 text-list">
              <p className="flex justify-between gap-3">
                <span className="font-medium">{sourceLabel(source.sourceChannel)}</span>
                <span className="text-muted text-note tabular-nums">{formatFullTime(source.observedAt)}</span>
              </p>
              <Line
                text={joinParts(source.searchKeyword, formatRegion(source.searchRegion))}
                className="text-secondary"
              />
              <Line text={source.userRequest ?? ""} className="text-muted text-note" />
            </li>
          ))}
        </ul>
      )}
    </PagedList>
  );
}

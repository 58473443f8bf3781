import { ChevronRight, type LucideIcon, Mail, Phone } from "lucide-react";
import { type MouseEvent, memo } from "react";
import type { CompanyListItem } from "../../../shared/leads/companies.ts";
import { isLifecycleStatus } from "../../../shared/leads/lifecycle.ts";
import { classNames } from "../../shell/classNames.ts";
import { format, useTexts } from "../../shell/i18n/language.ts";
import { leadTexts } from "../../shell/i18n/texts/leads.ts";
import { NativeSelect } from "../../shell/ui/NativeSelect.tsx";
import { changeCompanyStatus } from "../companyActions.ts";
import { Line, openByKey, TickBox } from "../controls.tsx";
import { openCompany, toggleCompany } from "../leadPageStore.ts";
import {
  formatCompanyLocation,
  formatFullTime,
  formatLeadDate,
  LEAD_STATUS_STYLES,
  leadStatusOptions,
  sourceLabel,
  withCount,
} from "../vocabulary.ts";

export const ROW_HEIGHT = 76;
export const TABLE_GRID =
  "grid grid-cols-[32px_minmax(210px,1.5fr)_170px_120px_100px_120px_82px_24px] items-center gap-x-1.5 border-border border-b px-5";

interface CompanyRowProps {
  company: CompanyListItem;
  checked: boolean;
  /** Whether the drawer shows this company. */
  selected: boolean;
}

export const CompanyRow = memo(function CompanyRow({ company, checked, selected }: CompanyRowProps) {
  const { table, common } = useTexts(leadTexts);
  const { id, name, emailCount, phoneCount, nextFollowupAt } = company;
  const address = company.primaryDomain || company.websiteUrl || company.address;
  const location = formatCompanyLocation(company);
  const reachable = company.contactableCount || emailCount || phoneCount;
  const status = isLifecycleStatus(company.lifecycleStatus) ? company.lifecycleStatus : "candidate";
  const date = formatLeadDate(nextFollowupAt);
  const foundAt = company.lastSearchedAt || company.lastDiscoveredAt;
  const open = ({ target }: MouseEvent) => {
    if (!(target as Element).closest("label, select")) openCompany(id);
  };
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the name is the row's button, and its click arrives here
    <li
      data-company-row
      className={classNames(
        TABLE_GRID,
        "cursor-pointer text-list text-secondary",
        selected ? "bg-accent-soft" : "hover:bg-sunken",
      )}
      style={{ height: ROW_HEIGHT }}
      onClick={open}
    >
      <TickBox
        aria-label={format(table.selectCompany, { name })}
        labelClassName="h-full"
        checked={checked}
        onChange={(ticked) => toggleCompany(id, ticked)}
      />
      <button type="button" className="mr-3 min-w-0 rounded-badge text-left">
        <Line text={name} className="font-semibold text-body text-primary" />
        <span title={address ?? undefined} className="block truncate text-muted text-note">
          {address || table.noWebsiteOrAddress}
        </span>
      </button>
      <span className="pr-2">
        <span className="wrap-anywhere line-clamp-2">{location.primary}</span>
        {location.secondary && <Line text={location.secondary} className="text-muted text-note" />}
      </span>
      <span className="tabular-nums">
        <span className="flex gap-3">
          <ChannelCount icon={Mail} count={emailCount} title={table.emailCount} />
          <ChannelCount icon={Phone} count={phoneCount} title={table.phoneCount} />
        </span>
        <span className="text-muted text-note">
          {reachable ? withCount(table.contactableCount, reachable) : table.noContactInfo}
        </span>
      </span>
      <Line text={sourceLabel(company.primarySource || company.sources[0])} />
      <span className="grid justify-items-start gap-0.5">
        <NativeSelect
          title={table.changeStatus}
          aria-label={format(table.changeStatusAria, { name })}
          className={`h-6 rounded-full border-0 text-note ${LEAD_STATUS_STYLES[status]}`}
          value={status}
          options={leadStatusOptions()}
          onChange={(chosen) => changeCompanyStatus(id, chosen)}
          onKeyDown={openByKey}
        />
        {nextFollowupAt && (
          <span title={format(common.nextFollowup, { date })} className="text-note text-warning tabular-nums">
            {format(table.nextFollowup, { date })}
          </span>
        )}
      </span>
      <span title={formatFullTime(foundAt)} className="text-muted text-note tabular-nums">
        {formatLeadDate(foundAt)}
      </span>
      <ChevronRight size={15} className="justify-self-end text-faint" />
    </li>
  );
});

function ChannelCount({ icon: Icon, count, title }: { icon: LucideIcon; count: number; title: string }) {
  return (
    <span
      title={withCount(title, count)}
      className={`flex items-center gap-1 ${count > 0 ? "font-medium text-primary" : "text-muted"}`}
    >
      <Icon size={13} />
      {count}
    </span>
  );
}

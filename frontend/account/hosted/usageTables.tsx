/*
 * Draws two lists of an account's records, one of model usage and one of recharges, both through
 * VirtualizedRows. The caller hands over the records; texts, column widths, keys and cell contents
 * are chosen here, and the amounts go through the formatters of money.ts. The header cells must
 * stay in the same order as the cells that renderRow returns, because nothing but their position
 * ties a title to its column.
 */
import { timeFormat } from "../../../shared/timeFormat.ts";
import { format, useTexts } from "../../shell/i18n/language.ts";
import { hostedUsageTexts } from "../../shell/i18n/texts/hostedUsage.ts";
import type { ModelRechargeRecord, ModelUsageRecord } from "./modelUsageService.ts";
import { formatNumber, formatRechargeRmb, formatRmb } from "./money.ts";
import { VirtualizedRows } from "./VirtualizedRows.tsx";

/** Writes a time as 2026-03-09 14:05:00, like the times in the service's recharge records. */
const TIME = { dateStyle: "short", timeStyle: "medium" } as const;

/**
 * The third column reads prompt, completion and cache tokens in that order, such as "1,200 / 300 /
 * 0". The last one shows the raw quota followed by its worth in yuan: a quota of 500,000 is
 * written as "500,000 ¥7.20".
 */
export function UsageTable({ records }: { records: ModelUsageRecord[] }) {
  const texts = useTexts(hostedUsageTexts);
  return (
    <VirtualizedRows
      label={texts.tabUsageDetail}
      items={records}
      // The id alone is no key: records that came without one all have the id 0.
      getKey={({ id, createdAt }, index) => `${id}-${createdAt}-${index}`}
      columns="140px minmax(0,1fr) 190px 130px"
      header={<Titles titles={[texts.colTime, texts.colModel, texts.colTokens, texts.colQuotaAmount]} />}
      renderRow={({ createdAt, modelName, promptTokens, completionTokens, cacheTokens, quota }) => (
        <>
          <span className="text-muted">{timeOf(createdAt)}</span>
          <span title={modelName}>{modelName}</span>
          <span className="text-secondary">
            {[promptTokens, completionTokens, cacheTokens].map(formatNumber).join(" / ")}
          </span>
          <span className="text-muted">
            {formatNumber(quota)}{" "}
            <b className="inline-block min-w-12 font-medium text-primary">{formatRmb(quota)}</b>
          </span>
        </>
      )}
      emptyText={texts.noUsageRecords}
      footer={format(texts.totalRecords, { count: formatNumber(records.length) })}
    />
  );
}

/**
 * Takes seconds, while Date wants milliseconds. A time of 0, a negative one and NaN all fail the
 * comparison and give a dash, so the formatter is not called with an invalid date, on which it
 * would throw.
 */
function timeOf(seconds: number): string {
  const time = new Date(seconds * 1000);
  return time.getTime() > 0 ? timeFormat("sv-SE", TIME).format(time) : "—";
}

/**
 * Maps the service's change types to keys of the texts, not to the texts themselves, so that the
 * label follows the current language. The cast widens the map's key to string, which lets a type
 * that is not listed be looked up too.
 */
const rechargeTypes = new Map([
  ["Create", "rechargeTypeCreate"],
  ["Increase", "rechargeTypeIncrease"],
  ["Decrease", "rechargeTypeDecrease"],
  ["Set", "rechargeTypeSet"],
  ["iFLYTEKRecharge", "rechargeTypeIFlytek"],
  ["uActivation", "rechargeTypeUActivation"],
] as const) as ReadonlyMap<string, keyof (typeof hostedUsageTexts)["zh-CN"]>;

/**
 * The time is printed as it comes in the record, without timeOf. A change of -250,000 appears as
 * "−¥3.60" in the danger colour; a change of 0 counts as an addition and appears as "+¥0.00" in
 * the success colour.
 */
export function RechargeTable({ records }: { records: ModelRechargeRecord[] }) {
  const texts = useTexts(hostedUsageTexts);
  const rechargeTypeLabel = (type: string) => {
    const key = rechargeTypes.get(type);
    // A type without an entry in the map is shown under its raw name instead of leaving the cell
    // empty.
    return key ? texts[key] : type;
  };
  return (
    <VirtualizedRows
      label={texts.tabRechargeDetail}
      items={records}
      getKey={({ createdAt }, index) => `${createdAt}-${index}`}
      columns="170px minmax(0,1fr) 130px 130px"
      header={
        <>
          <Titles titles={[texts.colRechargeTime, texts.colType]} />
          <span className="text-right">{texts.colChangeAmount}</span>
          <span>{texts.colNewBalance}</span>
        </>
      }
      renderRow={({ createdAt, changeType, changeQuota, newQuota }) => (
        <>
          <span className="text-muted">{createdAt}</span>
          <span>{rechargeTypeLabel(changeType)}</span>
          <span className={`text-right ${changeQuota < 0 ? "text-danger" : "text-success"}`}>
            {formatRechargeRmb(changeQuota)}
          </span>
          <span className="font-medium">{formatRmb(newQuota)}</span>
        </>
      )}
      emptyText={texts.noRechargeRecords}
      footer={format(texts.totalRecords, { count: formatNumber(records.length) })}
    />
  );
}

/**
 * Returns bare spans without a wrapper, so that they sit beside other header cells as siblings.
 * The title serves as key, hence the titles of one header must differ from one another.
 */
function Titles({ titles }: { titles: string[] }) {
  return titles.map((title) => <span key={title}>{title}</span>);
}

/*
 * Turns a usage summary into an amount, a bar of the spent share and a line with the expiry. A
 * problem found in the summary replaces the caption and switches amount and bar to the warning
 * colour. For an unlimited account the bar and the spent amount are left out.
 */
import { localDay } from "../../../shared/localTime.ts";
import type { EnterpriseUsageSummary } from "../../../shared/providers.ts";
import { enterpriseUsageProblem } from "../../settings/providers/providerSelection.ts";
import { classNames } from "../../shell/classNames.ts";
import { format, useTexts } from "../../shell/i18n/language.ts";
import { hostedServiceTexts } from "../../shell/i18n/texts/hostedService.ts";
import { formatRmb } from "./money.ts";

/** What is left of the account's money, how much has been spent, and when it expires. */
export function Balance({ summary }: { summary: EnterpriseUsageSummary | undefined }) {
  const texts = useTexts(hostedServiceTexts);
  // Without a summary nothing is known about the money, which must not look like a balance of
  // zero.
  if (!summary) return <p className="text-list text-muted">{texts.balanceUnknown}</p>;
  // `expiresAt` is in seconds, hence the factor 1000 for `Date` below. Zero or less means that the
  // account never expires.
  const { totalAvailable, totalUsed, totalGranted, expiresAt, unlimitedQuota } = summary;
  const problem = enterpriseUsageProblem(summary);
  // Used 30 of 120 gives 0.25, a bar of 25%. Used 150 of 120 would give 1.25 and is capped at 1. A
  // grant of 0 gives an empty bar instead of a division by zero.
  const usedShare = totalGranted > 0 ? Math.min(1, totalUsed / totalGranted) : 0;
  return (
    <div className="tabular-nums">
      <p className="flex items-baseline gap-2">
        <span className={classNames("font-semibold text-welcome", problem && "text-warning")}>
          {unlimitedQuota ? texts.unlimited : formatRmb(totalAvailable)}
        </span>
        <span className={classNames("text-list", problem ? "text-warning" : "text-muted")}>
          {problem ?? texts.balance}
        </span>
      </p>
      {!unlimitedQuota && (
        <div className="mt-1.5 h-1 overflow-hidden rounded-full bg-hover">
          <div
            className={classNames("h-full", problem ? "bg-warning" : "bg-accent")}
            style={{ width: `${usedShare * 100}%` }}
          />
        </div>
      )}
      <p className="mt-1.5 flex justify-between gap-4 text-muted text-note">
        {!unlimitedQuota && (
          <span>
            {format(texts.usedOfGranted, { used: formatRmb(totalUsed), granted: formatRmb(totalGranted) })}
          </span>
        )}
        <span>
          {expiresAt > 0
            ? format(texts.expiresOn, { date: localDay(new Date(expiresAt * 1000)) })
            : texts.neverExpires}
        </span>
      </p>
    </div>
  );
}

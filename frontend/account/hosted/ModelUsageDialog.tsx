/*
 * Shows the balance, the calls and the recharges of one key of the hosted models, in a dialog with
 * two tabs. Opening the dialog and pressing its refresh button run the same `refresh`, which asks
 * for all three together and replaces the shown records in one step. Until the first success the
 * metrics come from the balance that the caller already had, while the lists start empty. After a
 * failure the notice takes the table's place, but the last records stay in the state and the
 * metrics go on showing them.
 */
import { CircleAlert, RefreshCw } from "lucide-react";
import { Dialog } from "radix-ui";
import { useEffect, useEffectEvent, useState } from "react";
import type { EnterpriseUsageSummary } from "../../../shared/providers.ts";
import { InlineNotice } from "../../settings/views/InlineNotice.tsx";
import { classNames } from "../../shell/classNames.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { hostedServiceTexts } from "../../shell/i18n/texts/hostedService.ts";
import { hostedUsageTexts } from "../../shell/i18n/texts/hostedUsage.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { DialogCloseButton, DialogFrame } from "../../shell/ui/Dialog.tsx";
import { SegmentedControl } from "../../shell/ui/SegmentedControl.tsx";
import type { Credentials } from "../accountClient.ts";
import { Waiting } from "../Waiting.tsx";
import { type ModelRechargeRecord, type ModelUsageRecord, modelUsageService } from "./modelUsageService.ts";
import { formatNumber, formatRmb } from "./money.ts";
import { RechargeTable, UsageTable } from "./usageTables.tsx";

export type UsageTab = "usage" | "recharge";

interface ModelUsageDialogProps {
  /** The key of the hosted models, by which the service finds balance and calls. */
  token: string;
  /** The account's sign-in. Without it the service gives no recharge records. */
  credentials: Credentials | null;
  /** The last known balance, shown until the service has answered. */
  initialSummary: EnterpriseUsageSummary | undefined;
  /**
   * Read only when the dialog mounts; after that the tab belongs to the user.
   */
  initialTab: UsageTab;
  onClose: () => void;
}

/**
 * What one refresh brings. `summary` is undefined only while no refresh has succeeded and the
 * caller had no balance to start with.
 */
interface Records {
  summary: EnterpriseUsageSummary | undefined;
  usage: ModelUsageRecord[];
  recharges: ModelRechargeRecord[];
}

export function ModelUsageDialog({
  token,
  credentials,
  initialSummary,
  initialTab,
  onClose,
}: ModelUsageDialogProps) {
  const texts = useTexts(hostedUsageTexts);
  const { refresh: refreshText, unlimited } = useTexts(hostedServiceTexts);
  const [{ summary, usage, recharges }, setRecords] = useState<Records>({
    summary: initialSummary,
    usage: [],
    recharges: [],
  });
  const [tab, setTab] = useState(initialTab);
  // Starts as true, so that the first render shows the waiting text and not an empty table: the
  // effect that loads the records runs only afterwards.
  const [isLoading, setLoading] = useState(true);
  const [error, setError] = useState("");

  const refresh = async () => {
    setLoading(true);
    setError("");
    // Both outcomes are handled inside `then`, so a failed request does not reject here and the
    // loading state still ends below. A failure without a message needs the general text, because
    // an empty `error` counts as no error.
    await readRecords(token, credentials).then(setRecords, (failure: Error) =>
      setError(failure.message || texts.queryFailed),
    );
    setLoading(false);
  };
  // The effect event lets the effect run with an empty dependency list and still call the
  // `refresh` of the latest render.
  const onOpened = useEffectEvent(refresh);
  useEffect(() => void onOpened(), []);

  const table = tab === "usage" ? <UsageTable records={usage} /> : <RechargeTable records={recharges} />;
  // A later refresh keeps the old rows in sight; only while both lists are empty does the waiting
  // text take their place.
  const isFirstLoad = isLoading && usage.length === 0 && recharges.length === 0;
  return (
    <DialogFrame open onClose={onClose} isDescribed className="h-170 w-195 gap-3 px-5 pt-4 pb-5">
      <header className="flex items-start gap-2">
        <div className="min-w-0 flex-1">
          <Dialog.Title className="font-semibold text-h3 leading-7">{texts.title}</Dialog.Title>
          <Dialog.Description className="text-list text-muted">{texts.subtitle}</Dialog.Description>
        </div>
        <Button variant="ghost" size="sm" disabled={isLoading} onClick={() => void refresh()}>
          <RefreshCw size={13} className={classNames(isLoading && "animate-spin")} />
          {refreshText}
        </Button>
        <DialogCloseButton className="-mr-1.5" />
      </header>
      {summary && (
        <dl className="grid grid-cols-3 gap-2">
          <Metric
            label={texts.availableQuota}
            quota={summary.totalAvailable}
            value={summary.unlimitedQuota ? unlimited : undefined}
          />
          <Metric label={texts.totalUsed} quota={summary.totalUsed} />
          <Metric label={texts.totalGranted} quota={summary.totalGranted} />
        </dl>
      )}
      <SegmentedControl
        className="self-start"
        label={texts.title}
        value={tab}
        onChange={setTab}
        options={[
          { value: "usage", label: texts.tabUsageDetail },
          { value: "recharge", label: texts.tabRechargeDetail },
        ]}
      />
      {error && (
        <InlineNotice tone="danger" icon={<CircleAlert size={15} />}>
          {error}
        </InlineNotice>
      )}
      {!error && (isFirstLoad ? <Waiting text={texts.loading} className="flex-1" /> : table)}
    </DialogFrame>
  );
}

/** Rejects if any of the three requests fails, so that the totals never stand beside lists of another time. */
async function readRecords(token: string, credentials: Credentials | null): Promise<Records> {
  // Without a sign-in the recharges are an empty list and not a request: `getRechargeRecords`
  // would reject, and that would take the balance and the calls down with it.
  const [summary, usage, recharges] = await Promise.all([
    modelUsageService.getSummary(token),
    modelUsageService.getRecords(token),
    credentials?.tokenValue ? modelUsageService.getRechargeRecords({ ...credentials, tokenKey: token }) : [],
  ]);
  return { summary, usage, recharges };
}

/**
 * Shows one amount twice, as a number and below it as money. `value` replaces only the upper line;
 * an undefined one selects the default, so a limited quota shows its number and an unlimited one
 * the word.
 */
function Metric({
  label,
  quota,
  value = formatNumber(quota),
}: {
  label: string;
  quota: number;
  value?: string;
}) {
  return (
    <div className="rounded-card bg-sunken px-3 py-2.5 tabular-nums">
      <dt className="text-muted text-note">{label}</dt>
      <dd className="truncate font-semibold text-h2">{value}</dd>
      <dd className="text-note text-secondary">{formatRmb(quota)}</dd>
    </div>
  );
}

/*
 * Shows the state, expiry and storage use of the account record held in the knowledge base store.
 * The service status picks the colours and icon, and it also decides whether expiry and storage
 * appear at all. The refresh button only starts a fetch in the store; the new record and the
 * loading flag come back through the store's selectors. Without a record nothing is rendered, not
 * even while the first load runs.
 */
import { Check, Clock, RefreshCw, X } from "lucide-react";
import { classNames } from "../shell/classNames.ts";
import { useTexts } from "../shell/i18n/language.ts";
import { cloudKnowledgeTexts } from "../shell/i18n/texts/cloudKnowledge.ts";
import { IconButton } from "../shell/ui/IconButton.tsx";
import type { KbAccountInfo } from "./client/records.ts";
import { formatExpireTime, formatStorageMB } from "./formats.ts";
import { isActivated, ServiceStatusLabel, serviceLook } from "./ServiceStatus.tsx";
import { useKnowledgeBaseStore } from "./store/knowledgeBaseStore.ts";

/**
 * Both limits are percentages and inclusive: 90 already counts as full and 70 as filling.
 */
const FULL_PERCENT = 90;
const FILLING_PERCENT = 70;

/** The state of the account's cloud service. While that is loaded again, the card keeps its place, so nothing jumps. */
export function AccountCard() {
  const texts = useTexts(cloudKnowledgeTexts).panel;
  const account = useKnowledgeBaseStore(({ kbAccount }) => kbAccount);
  const isLoading = useKnowledgeBaseStore(({ kbAccountLoading }) => kbAccountLoading);
  if (!account) return null;
  const { strip, pill } = serviceLook(account.Status);
  // Any status other than these two gets the cross, just as serviceLook falls back to the look of
  // 未开通 for a status it does not know.
  const Icon = account.Status === "已开通" ? Check : account.Status === "已过期" ? Clock : X;
  // Worked out for every status, but shown only if the service was activated.
  const { text: expiry, isSoon } = formatExpireTime(account.ExpireTime);
  return (
    <section
      aria-label={texts.accountTitle}
      aria-busy={isLoading}
      className={classNames(
        "relative mx-5 mb-4 flex shrink-0 flex-wrap items-center gap-x-8 gap-y-2 overflow-hidden rounded-card border border-border bg-card py-3 pr-4 pl-5",
        // The card fades only after 200 ms, so that a quick answer makes nothing flicker.
        isLoading && "opacity-0 transition-opacity delay-200 duration-120",
      )}
    >
      <span className={`absolute inset-y-0 left-0 w-1 ${strip}`} />
      <div className="flex items-center gap-3">
        <span className={`grid size-9 place-items-center rounded-card ${pill}`}>
          <Icon size={18} />
        </span>
        <div>
          <h2 className="flex items-center gap-2 font-medium text-body">
            {texts.accountTitle}
            <ServiceStatusLabel status={account.Status} names={texts} />
            <IconButton
              label={texts.refreshAccount}
              size="icon-xs"
              className="-my-1 size-6"
              onClick={() => void useKnowledgeBaseStore.getState().fetchKbAccount()}
            >
              <RefreshCw size={13} />
            </IconButton>
          </h2>
          {isActivated(account.Status) && (
            <p className="text-note text-secondary tabular-nums">
              {texts.expiresAt}{" "}
              <span className={isSoon ? "font-medium text-warning" : undefined}>{expiry}</span>
            </p>
          )}
        </div>
      </div>
      {isActivated(account.Status) && <Storage account={account} />}
    </section>
  );
}

function Storage({ account }: { account: KbAccountInfo }) {
  const texts = useTexts(cloudKnowledgeTexts).panel;
  const { MaxDataSize, MaxDataSizeMB, UsedDataSizeMB, UsagePercent } = account;
  // A maximum of zero or less means no limit, so the percentage and the bar are left out and the
  // text for unlimited storage stands in place of the maximum.
  const isLimited = MaxDataSize > 0;
  // The higher limit is tested first, since 95 would also pass the lower one. The unrounded value
  // counts: 89.96 is printed as 90.0% but still gets the warning tone.
  const tone =
    UsagePercent >= FULL_PERCENT ? "danger" : UsagePercent >= FILLING_PERCENT ? "warning" : undefined;
  // Class names are written out in full because Tailwind only generates styles for names it finds
  // whole in the source. Without a tone, the bar falls back to the accent colour and the figure to
  // muted text. The bar's width stops at 100%, while the figure beside it may go higher: 120 fills
  // the bar and reads 120.0%.
  const bar = { danger: "bg-danger", warning: "bg-warning" };
  const words = { danger: "text-danger", warning: "text-warning" };
  return (
    <div className="min-w-60 max-w-105 flex-1 text-note">
      <p className="flex items-baseline gap-2 tabular-nums">
        <span className="text-muted">{texts.storage}</span>
        <span className="font-medium">
          {formatStorageMB(UsedDataSizeMB)} / {isLimited ? formatStorageMB(MaxDataSizeMB) : texts.unlimited}
        </span>
        {isLimited && (
          <span className={`ml-auto ${tone ? words[tone] : "text-muted"}`}>{UsagePercent.toFixed(1)}%</span>
        )}
      </p>
      {isLimited && (
        <div className="my-1 h-1.5 overflow-hidden rounded-full bg-hover">
          <div
            className={`h-full rounded-full ${tone ? bar[tone] : "bg-accent"}`}
            style={{ width: `${Math.min(100, UsagePercent)}%` }}
          />
        </div>
      )}
      <p className="text-muted">{texts.storageHint}</p>
    </div>
  );
}

import { RefreshCw } from "lucide-react";
import type { JovCredit } from "../../../shared/api/jov.ts";
import { classNames } from "../../shell/classNames.ts";
import { format, useTexts } from "../../shell/i18n/language.ts";
import { cloudMailTexts } from "../../shell/i18n/texts/cloudMail.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import { formatCount } from "./formatting.ts";

/** If no more than this share of the total is left, the credit is shown as running low. */
const LOW_RATIO = 0.1;

interface CloudCreditMeterProps {
  credit: JovCredit | undefined;
  refreshing?: boolean;
  onRecharge: () => void;
  onRefresh: () => void;
}

export function CloudCreditMeter({
  credit,
  refreshing = false,
  onRecharge,
  onRefresh,
}: CloudCreditMeterProps) {
  const texts = useTexts(cloudMailTexts).credit;
  const figure = (name: keyof JovCredit) => Math.max(0, credit?.[name] ?? 0);
  const [total, used, available] = [figure("CreditCount"), figure("UsedCount"), figure("AvailableCount")];
  const ratio = total > 0 ? Math.min(1, available / total) : 0;
  const low = total > 0 && ratio <= LOW_RATIO;
  const counts = {
    total: formatCount(total),
    used: formatCount(used),
    available: formatCount(credit && available),
  };
  return (
    <div
      title={credit ? format(texts.tooltip, counts) : texts.notSynced}
      className="flex h-9 shrink-0 items-center gap-1.5 rounded-card border border-border bg-card pr-1 pl-2.5 text-list tabular-nums"
    >
      <CreditRing ratio={ratio} low={low} />
      <span className="text-muted">{texts.availableLabel}</span>
      <b className={classNames("font-semibold", low && "text-danger")}>{counts.available}</b>
      {total > 0 && <span className="text-muted">{format(texts.ofTotal, counts)}</span>}
      <span className="ml-1 h-4 w-px bg-border" />
      <Button
        variant="ghost"
        size="sm"
        title={texts.rechargeTitle}
        className={classNames("-mr-1 px-2 text-list", low ? "text-danger" : "text-accent")}
        onClick={onRecharge}
      >
        {texts.recharge}
      </Button>
      <IconButton label={texts.refreshTitle} size="icon-xs" disabled={refreshing} onClick={onRefresh}>
        <RefreshCw size={14} className={classNames(refreshing && "animate-spin")} />
      </IconButton>
    </div>
  );
}

function CreditRing({ ratio, low }: { ratio: number; low: boolean }) {
  const circle = { cx: 9, cy: 9, r: 7, fill: "none", stroke: "currentColor", strokeWidth: 2.5 };
  return (
    <svg
      aria-hidden
      viewBox="0 0 18 18"
      className={classNames("-rotate-90 size-4.5", low ? "text-danger" : "text-accent")}
    >
      <circle {...circle} opacity={0.2} />
      <circle
        {...circle}
        pathLength={1}
        strokeLinecap="round"
        strokeDasharray="1 2"
        strokeDashoffset={1 - ratio}
        opacity={ratio > 0 ? 1 : 0}
        className="transition-[stroke-dashoffset] duration-500"
      />
    </svg>
  );
}

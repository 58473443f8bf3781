import { format, useTexts } from "../../shell/i18n/language.ts";
import { compactPanelTexts } from "../../shell/i18n/texts/compactPanel.ts";
import { useNow } from "../../shell/useNow.ts";
import { formatTime } from "./conversation/formatTime.ts";

const CLOCK_INTERVAL_MS = 15_000;

/** The brand, the time and the day. */
export function CompactHeader() {
  const { header } = useTexts(compactPanelTexts);
  const now = new Date(useNow(CLOCK_INTERVAL_MS));
  const date = { month: now.getMonth() + 1, day: now.getDate(), weekday: header.weekdays[now.getDay()] };
  return (
    <>
      <div className="min-w-0 flex-1">
        <p className="font-bold text-welcome leading-8">
          TAVO<span className="text-accent">.</span>
        </p>
        <p className="truncate text-body text-muted">{header.tagline}</p>
      </div>
      <div className="text-right">
        <p className="font-semibold text-welcome tabular-nums leading-8">{formatTime(now.getTime())}</p>
        <p className="whitespace-nowrap text-body text-muted">{format(header.dateLabel, date)}</p>
      </div>
    </>
  );
}

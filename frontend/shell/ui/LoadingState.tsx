import { classNames } from "../classNames.ts";
import { useI18n } from "../i18n/language.ts";

const blockWidths = ["72%", "54%", "63%", "46%"];

/** Grey blocks in place of rows that are still loading. They are not animated. */
export function LoadingState({ className }: { className?: string }) {
  const { t } = useI18n();
  return (
    <div role="status" aria-label={t.common.loading} className={classNames("space-y-3 p-3", className)}>
      {blockWidths.map((width) => (
        <div key={width} className="h-4 rounded-badge bg-hover" style={{ width }} />
      ))}
    </div>
  );
}

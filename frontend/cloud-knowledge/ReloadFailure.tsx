import { useI18n } from "../shell/i18n/language.ts";
import { Button } from "../shell/ui/Button.tsx";

interface ReloadFailureProps {
  title: string;
  detail: string | undefined;
  onRetry: () => void;
}

/** Says that the last load has failed, above the rows from the load before. Shows nothing if it went well. */
export function ReloadFailure({ title, detail, onRetry }: ReloadFailureProps) {
  const { t } = useI18n();
  if (detail === undefined) return null;
  return (
    <div
      role="alert"
      className="mb-2 flex items-center gap-2 rounded-row bg-danger-soft py-1 pr-1 pl-3 text-danger text-note"
    >
      <span title={detail} className="min-w-0 flex-1">
        {title}
      </span>
      <Button variant="ghost" size="sm" className="text-danger" onClick={onRetry}>
        {t.common.retry}
      </Button>
    </div>
  );
}

import { CircleAlert } from "lucide-react";
import type { ReactNode } from "react";
import { useI18n } from "../i18n/language.ts";
import { Button } from "./Button.tsx";
import { EmptyState } from "./EmptyState.tsx";

interface ErrorStateProps {
  title: string;
  /** The error's own message. */
  detail?: string;
  onRetry?: () => void;
  /** Stands in place of the retry button where trying again would not help. */
  action?: ReactNode;
  fillsPage?: boolean;
  className?: string;
}

/** An error message in place of content that could not be loaded. */
export function ErrorState({ title, detail, onRetry, action, fillsPage, className }: ErrorStateProps) {
  const { t } = useI18n();
  return (
    <EmptyState
      icon={<CircleAlert size={22} className="text-danger" />}
      title={title}
      hint={detail}
      fillsPage={fillsPage}
      className={className}
      action={
        action ||
        (onRetry && (
          <Button variant="outline" size="sm" onClick={onRetry}>
            {t.common.retry}
          </Button>
        ))
      }
    />
  );
}

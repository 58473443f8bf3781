import type { ReactNode } from "react";
import { getI18n } from "../../shell/i18n/language.ts";
import { ErrorBoundary } from "../../shell/ui/ErrorBoundary.tsx";

/** If a message cannot be drawn, one line says so in its place, and the other messages stay. */
export function MessageErrorBoundary({ children }: { children: ReactNode }) {
  return <ErrorBoundary fallback={renderLine}>{children}</ErrorBoundary>;
}

function renderLine(retry: () => void): ReactNode {
  const { errorBoundary, common } = getI18n();
  return (
    <p className="rounded-row bg-sunken px-3 py-2 text-list text-muted">
      {errorBoundary.messageError}{" "}
      <button type="button" className="text-accent hover:underline" onClick={retry}>
        {common.retry}
      </button>
    </p>
  );
}

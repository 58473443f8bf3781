import { type ComponentType, useEffect, useState } from "react";
import { useI18n } from "../i18n/language.ts";
import { createLogger } from "../logging/logger.ts";
import { ErrorBoundary } from "../ui/ErrorBoundary.tsx";
import { ErrorState } from "../ui/ErrorState.tsx";
import { LoadingState } from "../ui/LoadingState.tsx";
import type { ViewLoader } from "./Feature.ts";

const log = createLogger("FeatureView");

/** The loaded components, by their loader. The next time they are drawn at once, without a loading state. */
const readViews = new WeakMap<object, unknown>();

export async function readView<Props extends object>(load: ViewLoader<Props>): Promise<void> {
  readViews.set(load, (await load()).default);
}

type FeatureViewProps<Props extends object> = {
  load: ViewLoader<Props>;
  /** Draws nothing while the view's code is loading. For dialogs, and for a control in a row of others. */
  quiet?: boolean;
} & (object extends Props ? { props?: Props } : { props: Props });

/**
 * Draws a view whose code is loaded when it is first shown. If the view fails, the rest of the page goes on. Where
 * `load` can change, give the view a `key` that changes too: only a new mount loads the new code.
 */
export function FeatureView<Props extends object>({ load, quiet, props }: FeatureViewProps<Props>) {
  const { t } = useI18n();
  const [state, setState] = useState<"reading" | "read" | "failed">(readViews.has(load) ? "read" : "reading");
  useEffect(() => {
    if (state !== "reading") return;
    readView(load).then(
      () => setState("read"),
      (error) => {
        log.error("A view could not be read", error);
        setState("failed");
      },
    );
  }, [load, state]);
  if (quiet && state !== "read") return null;
  if (state === "reading") return <LoadingState className="p-8" />;
  if (state === "failed") {
    return <ErrorState title={t.errorBoundary.loadError} onRetry={() => setState("reading")} />;
  }
  const View = readViews.get(load) as ComponentType<Props>;
  return (
    <ErrorBoundary>
      <View {...(props as Props)} />
    </ErrorBoundary>
  );
}

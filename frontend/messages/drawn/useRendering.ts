import { useLayoutEffect, useState } from "react";
import { failureText } from "../../shell/toasts/showFailure.ts";
import type { BlockRenderer } from "./BlockRenderer.ts";

type Status = "loading" | "previewing" | "success" | { error: string };

/** Draws the code into the container once it has stopped changing. While `isDeferred`, only previews are shown. */
export function useRendering(
  renderer: BlockRenderer,
  code: string,
  container: HTMLElement | null,
  isDeferred: boolean,
): Status {
  const [status, setStatus] = useState<Status>("loading");

  useLayoutEffect(() => {
    if (!container) return;
    if (!code.trim()) return setStatus("loading");
    const show = (markup: string | undefined) => {
      if (markup !== undefined) container.innerHTML = markup;
      setStatus("success");
    };
    const cached = isDeferred ? undefined : renderer.cached?.(code);
    if (cached) return show(cached);
    if (renderer.preview?.(code, container)) setStatus("previewing");
    if (isDeferred) return;

    let isCurrent = true;
    let timer = setTimeout(async () => {
      try {
        const markup = await renderer.render(code, container);
        if (isCurrent) show(markup);
      } catch (error) {
        if (isCurrent)
          timer = setTimeout(() => setStatus({ error: failureText(error) }), renderer.errorSettleMs);
      }
    }, renderer.debounceMs);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [renderer, code, container, isDeferred]);

  useLayoutEffect(() => (container ? () => renderer.cleanup?.(container) : undefined), [renderer, container]);
  return status;
}

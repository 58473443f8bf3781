import { useEffect, useState } from "react";

const COPIED_MS = 2000;

/**
 * Copies a text to the clipboard; `html` is for programs that take formatted text. `copied` is true for a moment
 * afterwards. If the browser refuses, nothing happens.
 */
export function useCopy(copiedMs = COPIED_MS): {
  copied: boolean;
  copy: (text: string, html?: Promise<Blob>) => void;
} {
  const [copiedAt, setCopiedAt] = useState(0);
  useEffect(() => {
    if (copiedAt === 0) return;
    const timer = setTimeout(() => setCopiedAt(0), copiedMs);
    return () => clearTimeout(timer);
  }, [copiedAt, copiedMs]);
  const copy = (text: string, html?: Promise<Blob>) => {
    const type = "text/plain";
    const item = { [type]: new Blob([text], { type }), ...(html && { "text/html": html }) };
    navigator.clipboard.write([new ClipboardItem(item)]).then(
      () => setCopiedAt(performance.now()),
      () => {},
    );
  };
  return { copied: copiedAt > 0, copy };
}

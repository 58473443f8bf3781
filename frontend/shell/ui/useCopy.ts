import { useEffect, useState } from "react";

const COPIED_MS = 2000;

interface Copying {
  copied: boolean;
  /** With `html` for programs that take more than plain text. */
  copy: (text: string, html?: Promise<string | undefined>) => void;
}

/** Copies a text, and says for a moment that it has been copied. A refused copy says nothing. */
export function useCopy(copiedMs = COPIED_MS): Copying {
  const [copiedAt, setCopiedAt] = useState(0);
  useEffect(() => {
    if (copiedAt === 0) return;
    const timer = setTimeout(() => setCopiedAt(0), copiedMs);
    return () => clearTimeout(timer);
  }, [copiedAt, copiedMs]);
  const copy: Copying["copy"] = (text, html) => {
    write(text, html).then(
      () => setCopiedAt(performance.now()),
      () => {},
    );
  };
  return { copied: copiedAt > 0, copy };
}

async function write(text: string, html?: Promise<string | undefined>): Promise<void> {
  // The text alone is better than nothing.
  const formatted = await html?.catch(() => undefined);
  if (!formatted) return navigator.clipboard.writeText(text);
  const forms = { "text/plain": text, "text/html": formatted };
  const blobs = Object.entries(forms).map(([type, content]) => [type, new Blob([content], { type })]);
  return navigator.clipboard.write([new ClipboardItem(Object.fromEntries(blobs))]);
}

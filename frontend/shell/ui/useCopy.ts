import { useEffect, useState } from "react";

const COPIED_MS = 2000;

/** Copies a text, and says for a moment that it has been copied. A refused copy says nothing. */
export function useCopy(copiedMs = COPIED_MS): { copied: boolean; copy: (text: string) => void } {
  const [copiedAt, setCopiedAt] = useState(0);
  useEffect(() => {
    if (copiedAt === 0) return;
    const timer = setTimeout(() => setCopiedAt(0), copiedMs);
    return () => clearTimeout(timer);
  }, [copiedAt, copiedMs]);
  const copy = (text: string) => {
    navigator.clipboard.writeText(text).then(
      () => setCopiedAt(performance.now()),
      () => {},
    );
  };
  return { copied: copiedAt > 0, copy };
}

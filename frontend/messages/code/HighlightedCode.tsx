import { memo, type ReactNode, startTransition, useEffect, useRef, useState } from "react";
import { useNearViewport } from "../useNearViewport.ts";
import { normalizeLanguage } from "./languages.ts";

interface HighlightedCodeProps {
  code: string;
  /** The word after the opening "```" of the block, such as "python". */
  language: string | undefined;
}

/** Code in colours. It stays plain until it is near the visible part of the page, and when its language is unknown. */
export const HighlightedCode = memo(function HighlightedCode({ code, language }: HighlightedCodeProps) {
  const block = useRef<HTMLPreElement>(null);
  const isNear = useNearViewport(block);
  const grammar = normalizeLanguage(language);
  const [coloured, setColoured] = useState<{ code: string; content: ReactNode }>();

  useEffect(() => {
    if (!grammar || !isNear) return;
    let isCurrent = true;
    colour(code, grammar).then(
      // Thousands of tokens take a while to draw, so the page may put more urgent work in between.
      (content) => isCurrent && startTransition(() => setColoured({ code, content })),
      () => {},
    );
    return () => {
      isCurrent = false;
    };
  }, [code, grammar, isNear]);

  return (
    // The new `key` makes React put a new element with all its tokens into the page at once. Into the old element it
    // would insert thousands of tokens one by one.
    <pre key={coloured?.code.length} ref={block} className="code-text">
      {coloured?.code === code ? coloured.content : code}
    </pre>
  );
});

async function colour(code: string, language: string): Promise<ReactNode> {
  const { loadLanguage, colouredCode } = await import("./colouredCode.ts");
  await loadLanguage(language);
  return colouredCode(code, language);
}

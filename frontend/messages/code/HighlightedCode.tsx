import { memo, type ReactNode, startTransition, useEffect, useRef, useState } from "react";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { useNearViewport } from "../useNearViewport.ts";
import { normalizeLanguage } from "./languages.ts";
import { loadSyntaxResources, type SyntaxResources } from "./syntaxResources.ts";

interface HighlightedCodeProps {
  code: string;
  /** The word behind the code fence. */
  language: string | undefined;
}

const Highlighted = ({ children }: { children?: ReactNode }) => <pre className="code-text">{children}</pre>;
const Unwrapped = ({ children }: { children?: ReactNode }) => children;

/** Code in colours; plain until it comes near the visible part of the page, and where its language is not known. */
export const HighlightedCode = memo(function HighlightedCode({ code, language }: HighlightedCodeProps) {
  const isDark = useSettingsStore((state) => state.theme === "dark");
  const plain = useRef<HTMLPreElement>(null);
  const isNear = useNearViewport(plain);
  const grammar = normalizeLanguage(language);
  const [resources, setResources] = useState<SyntaxResources>();

  useEffect(() => {
    if (!grammar || !isNear) return;
    let isCurrent = true;
    loadSyntaxResources(grammar, isDark).then(
      // Colouring takes a while, so the page may put more urgent work in between.
      (loaded) => isCurrent && startTransition(() => setResources(loaded)),
      () => {},
    );
    return () => {
      isCurrent = false;
      setResources(undefined);
    };
  }, [grammar, isDark, isNear]);

  if (!resources) {
    return (
      <pre ref={plain} className="code-text">
        {code}
      </pre>
    );
  }
  const { Highlighter, style } = resources;
  return (
    // Thousands of tokens are put into the page at once, but one by one into a block that stands there.
    <Highlighter key={code.length} language={grammar} style={style} PreTag={Highlighted} CodeTag={Unwrapped}>
      {code}
    </Highlighter>
  );
});

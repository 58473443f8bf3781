import { memo, type ReactNode, startTransition, useEffect, useState } from "react";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { normalizeLanguage } from "./languages.ts";
import { loadSyntaxResources, type SyntaxResources } from "./syntaxResources.ts";

interface HighlightedCodeProps {
  code: string;
  /** The word behind the code fence. */
  language: string | undefined;
}

const CodeFrame = ({ children }: { children?: ReactNode }) => <pre className="code-text">{children}</pre>;
const Unwrapped = ({ children }: { children?: ReactNode }) => children;

/** Code in colours; plain until they are loaded, and where the language is not known. */
export const HighlightedCode = memo(function HighlightedCode({ code, language }: HighlightedCodeProps) {
  const isDark = useSettingsStore((state) => state.theme === "dark");
  const grammar = normalizeLanguage(language);
  const [resources, setResources] = useState<SyntaxResources>();

  useEffect(() => {
    if (!grammar) return;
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
  }, [grammar, isDark]);

  if (!resources) return <CodeFrame>{code}</CodeFrame>;
  const { Highlighter, style } = resources;
  return (
    <Highlighter language={grammar} style={style} PreTag={CodeFrame} CodeTag={Unwrapped}>
      {code}
    </Highlighter>
  );
});

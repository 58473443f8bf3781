import type { ComponentType, CSSProperties } from "react";
import type { SyntaxHighlighterProps } from "react-syntax-highlighter";
import { languageLoaders } from "./languages.ts";

type Highlighter = ComponentType<SyntaxHighlighterProps> & {
  registerLanguage(name: string, grammar: unknown): void;
};

export interface SyntaxResources {
  Highlighter: Highlighter;
  style: Record<string, CSSProperties>;
}

interface SyntaxBase {
  Highlighter: Highlighter;
  light: SyntaxResources["style"];
  dark: SyntaxResources["style"];
}

let base: Promise<SyntaxBase> | undefined;
const grammars = new Map<string, Promise<void>>();

/** What one block of code is coloured with. Everything is loaded at its first use, and only once. */
export async function loadSyntaxResources(
  language: string | undefined,
  isDark: boolean,
): Promise<SyntaxResources> {
  base ??= loadBase();
  const { Highlighter, light, dark } = await base;
  if (language) await ensureLanguage(Highlighter, language);
  return { Highlighter, style: isDark ? dark : light };
}

async function loadBase(): Promise<SyntaxBase> {
  const [highlighter, light, dark] = await Promise.all([
    import("react-syntax-highlighter/dist/esm/prism-light"),
    import("react-syntax-highlighter/dist/esm/styles/prism/one-light"),
    import("react-syntax-highlighter/dist/esm/styles/prism/night-owl"),
  ]);
  return {
    Highlighter: highlighter.default as unknown as Highlighter,
    light: tokenStyles(light.default),
    dark: tokenStyles(dark.default),
  };
}

/** Without the selectors that no token can match: the highlighter goes through all of them for each token. */
function tokenStyles(style: SyntaxResources["style"]): SyntaxResources["style"] {
  return Object.fromEntries(Object.entries(style).filter(([selector]) => /^[\w.-]+$/.test(selector)));
}

function ensureLanguage(highlighter: Highlighter, language: string): Promise<void> {
  const known = grammars.get(language);
  if (known) return known;
  const loading = loadGrammar(highlighter, language);
  grammars.set(language, loading);
  // The next block of that language tries again.
  loading.catch(() => grammars.delete(language));
  return loading;
}

async function loadGrammar(highlighter: Highlighter, language: string): Promise<void> {
  const grammar = await languageLoaders[language]?.();
  if (grammar) highlighter.registerLanguage(language, grammar.default);
}

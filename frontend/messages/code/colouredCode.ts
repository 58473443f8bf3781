import { toJsxRuntime } from "hast-util-to-jsx-runtime";
import type { ReactNode } from "react";
import { Fragment, jsx, jsxs } from "react/jsx-runtime";
import { refractor } from "refractor/core";
import { languageLoaders } from "./languages.ts";
import "./tokens.css";

/** Reads the language's grammar when code in it is first drawn. */
export async function loadLanguage(language: string): Promise<void> {
  const grammar = await languageLoaders[language]?.();
  if (grammar && !refractor.registered(language)) refractor.register(grammar.default);
}

export function colouredCode(code: string, language: string): ReactNode {
  return toJsxRuntime(refractor.highlight(code, language), { Fragment, jsx, jsxs });
}

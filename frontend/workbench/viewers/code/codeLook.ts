import { Compartment, EditorState, type Extension } from "@codemirror/state";
import { basicSetup, EditorView } from "codemirror";
import { getTexts } from "../../../shell/i18n/language.ts";
import { panelTexts } from "../../../shell/i18n/texts/panel.ts";
import { darkColours, lightColours } from "./codeColours.ts";
import { resolveLanguage } from "./resolveLanguage.ts";

export interface CodeLook {
  /** The language of the text, as `resolveLanguage` knows it. */
  language: string;
  dark: boolean;
  /** Whether long lines are wrapped. By default this is true only for a text without a grammar, so not for code. */
  wrapsLines?: boolean;
  /** Leaves room for a notice that lies over the beginning of the text. */
  paddedForBanner?: boolean;
  /** Names the text for assistive technology. */
  ariaLabel: string;
}

const grammar = new Compartment();

/** The editor extensions that reading and editing a text have in common. */
export function codeLook({
  language,
  dark,
  wrapsLines = !resolveLanguage(language),
  paddedForBanner = false,
  ariaLabel,
}: CodeLook): Extension[] {
  return [
    basicSetup,
    grammar.of([]),
    dark ? darkColours : lightColours,
    theme(dark, paddedForBanner),
    // With a `tabindex`, the text can be scrolled and searched with the keyboard even when it can only be read.
    EditorView.contentAttributes.of({ "aria-label": ariaLabel, tabindex: "0" }),
    EditorState.phrases.of(getTexts(panelTexts).code),
    wrapsLines ? EditorView.lineWrapping : [],
  ];
}

/** Colours the text once the grammar of its language has been loaded. Until then the text is plain. */
export async function colourCode(view: EditorView, language: string): Promise<void> {
  const extension = await resolveLanguage(language)?.();
  if (extension && view.dom.isConnected) view.dispatch({ effects: grammar.reconfigure(extension) });
}

function theme(dark: boolean, paddedForBanner: boolean): Extension {
  return EditorView.theme(
    {
      "&": {
        height: "100%",
        background: "var(--tavo-code)",
        color: "var(--tavo-code-text)",
        fontSize: "var(--text-note)",
      },
      "&.cm-focused": { outline: "none" },
      ".cm-scroller": { fontFamily: "var(--font-mono)", lineHeight: "1.5" },
      ".cm-content": { padding: `${paddedForBanner ? 40 : 12}px 0 32px`, caretColor: "var(--tavo-accent)" },
      ".cm-line": { padding: "0 16px 0 8px" },
      ".cm-gutters": {
        background: "var(--tavo-code)",
        color: "var(--tavo-text-muted)",
        border: "0",
        borderRight: "1px solid var(--tavo-border)",
      },
      ".cm-cursor": { borderLeftColor: "var(--tavo-accent)", borderLeftWidth: "2px" },
      ".cm-activeLine, .cm-activeLineGutter": {
        background: "color-mix(in srgb, var(--tavo-accent) 7%, transparent)",
      },
      "&.cm-focused > .cm-scroller > .cm-selectionLayer .cm-selectionBackground, .cm-selectionBackground": {
        background: "color-mix(in srgb, var(--tavo-accent) 24%, transparent)",
      },
      ".cm-selectionMatch": { background: "color-mix(in srgb, var(--tavo-warning) 22%, transparent)" },
      ".cm-foldPlaceholder": {
        background: "var(--tavo-hover)",
        border: "0",
        color: "var(--tavo-text-secondary)",
        padding: "0 6px",
      },
      ".cm-panels": {
        background: "var(--tavo-card)",
        color: "var(--tavo-text-primary)",
        borderColor: "var(--tavo-border)",
      },
      ".cm-panel.cm-search": { padding: "8px 32px 8px 10px", fontFamily: "var(--font-sans)" },
      ".cm-panel.cm-search label": { fontSize: "var(--text-note)" },
      ".cm-panel.cm-search [name=close]": { top: "6px", right: "8px", fontSize: "18px" },
      ".cm-textfield": {
        background: "var(--tavo-surface)",
        border: "1px solid var(--tavo-border-strong)",
        borderRadius: "var(--radius-badge)",
        padding: "3px 8px",
        fontSize: "var(--text-note)",
      },
      ".cm-button": {
        background: "var(--tavo-card)",
        border: "1px solid var(--tavo-border-strong)",
        borderRadius: "var(--radius-badge)",
        padding: "3px 8px",
        fontSize: "var(--text-note)",
      },
    },
    { dark },
  );
}

/*
 * Shows a Markdown text under a heading, with a switch between the drawn text and its source. The
 * text itself belongs to the parent: the box keeps only the chosen view as state and hands each
 * change up through `onChange`. Without `onChange` the source appears as plain preformatted text,
 * so reading and editing share one layout.
 */
import { useState } from "react";
import { MarkdownRenderer } from "../../messages/markdown/MarkdownRenderer.tsx";
import { classNames } from "../../shell/classNames.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { itemEditorTexts } from "../../shell/i18n/texts/itemEditors.ts";
import { SegmentedControl } from "../../shell/ui/SegmentedControl.tsx";

interface InstructionsBoxProps {
  label: string;
  text: string;
  /** If it is given, the text can be edited, and the box opens with the source. */
  onChange?: (text: string) => void;
  className?: string;
}

/**
 * Shared by the textarea and the reading pane, so both keep the same padding and fill the same
 * space when the view changes. `min-h-0` lets the box shrink inside its flex column and scroll
 * instead of growing with its text.
 */
const box = "overlay-scroll min-h-0 flex-1 select-text rounded-card border px-4 py-3";

/** Shows Markdown, either drawn or as its source. */
export function InstructionsBox({ label, text, onChange, className }: InstructionsBoxProps) {
  const texts = useTexts(itemEditorTexts);
  // The argument counts only on the first render. Passing or dropping `onChange` later does not
  // switch the view.
  const [view, setView] = useState<"preview" | "source">(onChange ? "source" : "preview");
  return (
    <div className={classNames("flex flex-col gap-2", className)}>
      <div className="flex items-center justify-between gap-3">
        <h3 className="font-medium text-list text-secondary">{label}</h3>
        <SegmentedControl
          label={texts.view}
          value={view}
          onChange={setView}
          options={[
            { value: "preview", label: texts.preview },
            { value: "source", label: texts.source },
          ]}
        />
      </div>
      {view === "source" && onChange ? (
        <textarea
          aria-label={label}
          spellCheck={false}
          value={text}
          onChange={({ target }) => onChange(target.value)}
          className={classNames(
            box,
            "resize-none border-border-strong bg-card font-mono text-list leading-relaxed focus-visible:outline-offset-0",
          )}
        />
      ) : (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it
        <div tabIndex={0} className={classNames(box, "border-border")}>
          {view === "preview" ? (
            <MarkdownRenderer content={text} variant="foreign" />
          ) : (
            <pre className="whitespace-pre-wrap break-words font-mono text-list">{text}</pre>
          )}
        </div>
      )}
    </div>
  );
}

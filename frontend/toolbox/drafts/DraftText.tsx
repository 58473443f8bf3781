/*
 * Shows a draft's text in a foldable block. The file is read only when the block is opened,
 * because the part that loads it is not mounted before.
 */
import { useCallback, useState } from "react";
import { useTexts } from "../../shell/i18n/language.ts";
import { skillReviewTexts } from "../../shell/i18n/texts/skillReview.ts";
import { useLoaded } from "../useLoaded.ts";
import { readDraft } from "./draftFiles.ts";

interface DraftTextProps {
  name: string;
  workspacePath: string;
}

/** The text of a proposed skill, which the user can unfold before he accepts it. */
export function DraftText(draft: DraftTextProps) {
  const texts = useTexts(skillReviewTexts);
  const [isOpen, setIsOpen] = useState(false);
  return (
    <details className="mt-1 text-note" onToggle={({ currentTarget }) => setIsOpen(currentTarget.open)}>
      <summary className="w-fit cursor-pointer text-secondary hover:text-primary">{texts.showDraft}</summary>
      {isOpen && <Source {...draft} />}
    </details>
  );
}

function Source({ name, workspacePath }: DraftTextProps) {
  // `useCallback` keeps the loader the same function between renders until the name or the
  // workspace changes.
  const { value, error } = useLoaded(
    useCallback(() => readDraft(name, workspacePath), [name, workspacePath]),
  );
  // An error takes precedence over a text; the ellipsis stands while there is neither.
  return (
    <pre className="mt-1.5 select-text whitespace-pre-wrap break-words rounded-row bg-sunken p-3 font-mono">
      {error ?? value ?? "…"}
    </pre>
  );
}

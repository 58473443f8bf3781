import { BookOpen } from "lucide-react";
import { useTexts } from "../../shell/i18n/language.ts";
import { knowledgeBaseTexts } from "../../shell/i18n/texts/knowledgeBase.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { showTab } from "../knowledgeStore.ts";
import { ImportButton } from "./ImportButton.tsx";

/** `waiting` is how many imported files are still to be worked into the first pages. */
export function EmptyKnowledgeBase({ waiting }: { waiting: number }) {
  const texts = useTexts(knowledgeBaseTexts).local;
  return (
    <div className="m-auto flex max-w-110 flex-col items-center px-6 pb-16 text-center">
      <KnowledgeBaseEmptyIllustration />
      <h2 className="mt-8 font-semibold text-h2">{texts.dropZoneTitle}</h2>
      <p className="mt-2 text-body text-secondary">{texts.dropZoneDesc}</p>
      <div className="mt-6 flex flex-wrap justify-center gap-2">
        {waiting > 0 && (
          <Button title={texts.issuePendingHint} onClick={() => showTab("health")}>
            {texts.issuePendingTitle}
            <span className="tabular-nums">{waiting.toLocaleString()}</span>
          </Button>
        )}
        <ImportButton variant={waiting > 0 ? "outline" : undefined} />
      </div>
    </div>
  );
}

function KnowledgeBaseEmptyIllustration() {
  const card = "absolute inset-0 rounded-sheet border border-border";
  return (
    <div aria-hidden className="relative h-26 w-21">
      <div className={`${card} -translate-x-7 translate-y-1 -rotate-12 bg-clay-soft`} />
      <div className={`${card} translate-x-7 translate-y-1 rotate-12 bg-accent-soft`} />
      <div className={`${card} flex flex-col items-center justify-center gap-3 bg-card shadow-menu`}>
        <BookOpen size={30} strokeWidth={1.5} className="text-accent" />
        <div className="flex gap-1.5 *:size-1.5 *:rounded-full *:bg-border-strong">
          <span />
          <span />
          <span />
        </div>
      </div>
    </div>
  );
}

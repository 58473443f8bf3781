/*
 * Shows two panels: the drafts that wait for a decision, and the skill names that are blocked.
 * Both draw what their store holds and disappear when it is empty. Decisions on drafts go through
 * `settleDraft`, whose sweep afterwards refreshes the draft store, so the panel never changes the
 * list itself. Lifting a block goes through `unblockSkillCategory`, which updates the other store.
 */
import { Ban, Check, Sparkles, Trash2, X } from "lucide-react";
import { useEffect, useState } from "react";
import { requestFrontendConfirmation } from "../../shell/confirmation/FrontendConfirmationService.ts";
import { format, getLocale, useTexts } from "../../shell/i18n/language.ts";
import { skillReviewTexts } from "../../shell/i18n/texts/skillReview.ts";
import { showFailure } from "../../shell/toasts/showFailure.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import { useNow } from "../../shell/useNow.ts";
import { unblockSkillCategory, useCategoryBlocks } from "./categoryBlocks.ts";
import { DraftText } from "./DraftText.tsx";
import type { SkillDraftRecord } from "./draftFiles.ts";
import { settleDraft, sweepDrafts, useSkillDraftsStore, type Verdict } from "./draftsStore.ts";
import { timeSpan } from "./timeSpan.ts";

/** From this number of drafts on, the user is asked before all of them are accepted or rejected at once. */
const MANY_DRAFTS = 5;

export function SkillDraftsPanel() {
  const texts = useTexts(skillReviewTexts);
  // All drafts in the store belong to one workspace, so the folder name is enough as a key for the
  // cards.
  const drafts = useSkillDraftsStore((state) => state.drafts);
  const [isBusy, setIsBusy] = useState(false);
  // Fills the store when the panel is mounted, even if it shows nothing yet. `void` drops the
  // promise, since an effect may return only a cleanup function.
  useEffect(() => void sweepDrafts(), []);
  // Must stay below the hooks, which have to run in the same order on every render.
  if (drafts.length === 0) return null;
  const count = drafts.length;

  const settle = async (chosen: SkillDraftRecord[], verdict: Verdict) => {
    setIsBusy(true);
    // One after the other, so each draft is moved and the list swept before the next begins. A
    // failure is shown to the user and does not stop the rest. The loop keeps to the drafts it was
    // given, although the sweeps replace the list in the store meanwhile.
    for (const { skillName, workspacePath } of chosen) await settleDraft(skillName, workspacePath, verdict);
    setIsBusy(false);
  };
  const settleAll = async (verdict: Verdict, title: string, question: string) => {
    const variant = verdict === "accepted" ? "normal" : "danger";
    // A function, so that the dialog opens only if the condition below gets as far as calling it.
    const ask = () =>
      requestFrontendConfirmation({
        title,
        message: format(question, { count }),
        confirmText: title,
        variant,
      });
    // Four drafts are settled at once; with five the user is asked first. `drafts` and `count`
    // come from the same render, so exactly the number named in the question is settled, even if
    // the list changes while the dialog is open.
    if (count < MANY_DRAFTS || (await ask())) await settle(drafts, verdict);
  };

  // The disabled fieldset also disables the buttons of the cards inside it, so only one round of
  // decisions runs at a time.
  return (
    <fieldset
      aria-label={texts.draftsTitle}
      disabled={isBusy}
      className="min-w-0 rounded-card bg-clay-soft p-3"
    >
      <div className="mb-2 flex items-center gap-2 pl-1 text-list">
        <Sparkles size={15} className="text-clay" />
        <h2 className="font-medium">{texts.draftsTitle}</h2>
        <span className="mr-auto text-secondary">{format(texts.draftsCount, { count })}</span>
        <Button
          variant="ghost"
          size="sm"
          onClick={() => settleAll("accepted", texts.draftsAcceptAll, texts.draftsConfirmAcceptAll)}
        >
          {texts.draftsAcceptAll}
        </Button>
        <Button
          variant="ghost"
          size="sm"
          onClick={() => settleAll("rejected", texts.draftsRejectAll, texts.draftsConfirmRejectAll)}
        >
          {texts.draftsRejectAll}
        </Button>
      </div>
      <ul className="overlay-scroll max-h-80 space-y-2">
        {drafts.map((draft) => (
          <DraftCard key={draft.skillName} draft={draft} onSettle={(verdict) => settle([draft], verdict)} />
        ))}
      </ul>
    </fieldset>
  );
}

function DraftCard({ draft, onSettle }: { draft: SkillDraftRecord; onSettle: (verdict: Verdict) => void }) {
  const texts = useTexts(skillReviewTexts);
  const now = useNow(60_000);
  const { skillName, workspacePath, triggerReason, createdAt, expiresAt } = draft;
  // A draft can expire while it is shown, and it stays here until the next sweep moves it to the
  // trash. A draft that expires exactly now counts as expired, as it does in `sweepDrafts`.
  const isExpired = expiresAt <= now;
  const distance = (time: number) => {
    // The absolute value serves both directions: a draft made two hours ago and one that expires
    // in two hours both give 7,200,000 ms. The surrounding text says which is meant.
    const { count, unit } = timeSpan(Math.abs(time - now));
    // The locale adds the unit and its plural: a count of 3 with the unit "day" becomes "3 days"
    // in English.
    return { when: count.toLocaleString(getLocale(), { style: "unit", unit, unitDisplay: "long" }) };
  };
  return (
    <li className="flex items-start gap-1 rounded-row bg-card py-2 pr-2 pl-3">
      <div className="min-w-0 flex-1 text-note">
        <p className="truncate font-medium text-body">{skillName}</p>
        {triggerReason && (
          <p className="line-clamp-2 text-secondary">{`${texts.draftsTriggerReason}: ${triggerReason}`}</p>
        )}
        <p className="text-muted">
          {format(texts.draftsCreatedAgo, distance(createdAt))}
          {" · "}
          {isExpired ? (
            <span className="text-danger">{texts.draftsExpired}</span>
          ) : (
            format(texts.draftsExpiresIn, distance(expiresAt))
          )}
        </p>
        <DraftText name={skillName} workspacePath={workspacePath} />
      </div>
      <IconButton
        label={texts.draftsAccept}
        className="text-success hover:text-success"
        onClick={() => onSettle("accepted")}
      >
        <Check size={16} />
      </IconButton>
      <IconButton label={texts.draftsReject} onClick={() => onSettle("rejected")}>
        {isExpired ? <Trash2 size={16} /> : <X size={16} />}
      </IconButton>
    </li>
  );
}

export function SkillCategoryBlocksPanel() {
  const texts = useTexts(skillReviewTexts);
  const blocks = useCategoryBlocks((state) => state.blocks);
  if (blocks.length === 0) return null;
  // If the rejected drafts cannot be cleared, the block stays in the list and the error is shown.
  // On success the store changes, and the row disappears with it.
  const unblock = (skillName: string) =>
    unblockSkillCategory(skillName).catch((error) => showFailure(texts.categoryBlocksUnblockError, error));
  return (
    <section
      aria-label={texts.categoryBlocksTitle}
      className="rounded-card border border-border px-4 py-3 text-list"
    >
      <div className="flex items-center gap-2">
        <Ban size={15} className="text-muted" />
        <h2 className="font-medium">{texts.categoryBlocksTitle}</h2>
        <span className="text-muted">{format(texts.categoryBlocksCount, { count: blocks.length })}</span>
      </div>
      <p className="text-muted text-note">{texts.categoryBlocksHint}</p>
      <ul className="overlay-scroll mt-1 max-h-40">
        {blocks.map(({ skillName, description }) => (
          <li key={skillName} className="flex h-9 items-center gap-3">
            <span className="truncate">{skillName}</span>
            <span className="min-w-0 flex-1 truncate text-muted text-note">{description}</span>
            <Button variant="outline" size="sm" onClick={() => unblock(skillName)}>
              {texts.categoryBlocksUnblock}
            </Button>
          </li>
        ))}
      </ul>
    </section>
  );
}

/*
 * Draws the card for a proposed skill and carries out the user's decision on it. The decision goes
 * through `settleDraft`, which moves the draft's folder and marks the matching cards in the chat
 * store; postponing only marks this one card. While the card is open, it also compares itself with
 * the draft folders, so that a decision made elsewhere reaches it.
 */
import { Sparkles } from "lucide-react";
import { useEffect, useState } from "react";
import type { SkillProposalNotice } from "../../../shared/skills/skillDraft.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import type { NoticeCardProps } from "../../shell/features/Feature.ts";
import { format, useTexts } from "../../shell/i18n/language.ts";
import { skillReviewTexts } from "../../shell/i18n/texts/skillReview.ts";
import { Badge } from "../../shell/ui/Badge.tsx";
import { Button } from "../../shell/ui/Button.tsx";
import { IconTile } from "../items/parts.tsx";
import { blockSkillCategory, isBlocked } from "./categoryBlocks.ts";
import { DraftText } from "./DraftText.tsx";
import { fateOfDraft } from "./draftFiles.ts";
import { settleCardsForSkill, settleDraft, type Verdict } from "./draftsStore.ts";

/** Asks the user about a skill that the agent has proposed. */
export default function SkillProposalCard({
  conversationId,
  messageId,
  toolCallId,
  card,
  settledAction,
}: NoticeCardProps) {
  const texts = useTexts(skillReviewTexts);
  // The notice's id is the skill's name, which is also the name of the draft's folder.
  const { id: name, workspacePath, description, reason } = card as SkillProposalNotice;
  const [isBusy, setIsBusy] = useState(false);
  // A deferred card stays open: it can still be accepted or rejected, and only its button for
  // deferring goes away.
  const isOpen = settledAction === undefined || settledAction === "deferred";

  // The user may have accepted or rejected the draft elsewhere, while this conversation was not loaded.
  useEffect(() => {
    if (!isOpen) return;
    // No fate means that the draft still waits, so nothing changes. If the draft's folder is gone
    // and there is no accepted one, the fate is "rejected"; for a blocked name the card gets
    // "rejected-category" instead. If the check itself fails, the card simply stays open.
    fateOfDraft(name, workspacePath).then(
      (fate) =>
        fate && settleCardsForSkill(name, workspacePath, isBlocked(name) ? "rejected-category" : fate),
      () => {},
    );
  }, [isOpen, name, workspacePath]);

  // Returns a click handler for the verdict. `isBusy` disables the fieldset meanwhile, so a second
  // click cannot try to move the same draft again.
  const settle = (verdict: Verdict) => async () => {
    setIsBusy(true);
    // A failed move gives false instead of an exception, so the buttons are enabled again
    // afterwards.
    const isSettled = await settleDraft(name, workspacePath, verdict);
    // The name is blocked only once the draft is in the trash. After a failure the draft stays
    // open, and the next sweep must not reject it because of a block.
    if (isSettled && verdict === "rejected-category")
      blockSkillCategory(name, format(texts.categoryBlockReason, { name }));
    setIsBusy(false);
  };
  const defer = () =>
    useChatStore.getState().setToolCallNoticeCardAction(conversationId, messageId, toolCallId, "deferred");

  return (
    <section
      aria-label={`${texts.proposalTitle} ${name}`}
      className="mt-3 flex max-w-150 gap-3 rounded-card border border-border bg-card p-3"
    >
      <IconTile isOff={!isOpen && settledAction !== "accepted"}>
        <Sparkles size={18} />
      </IconTile>
      <div className="min-w-0 flex-1">
        <p className="flex items-center gap-2 text-list">
          <span className="shrink-0 text-muted">{texts.proposalTitle}</span>
          <b className="truncate font-medium">/{name}</b>
          {settledAction && (
            <Badge tone={settledAction === "accepted" ? "success" : "neutral"}>
              {texts.settled[settledAction]}
            </Badge>
          )}
        </p>
        <p className="text-list text-secondary">{description}</p>
        {isOpen && (
          <>
            {reason && <p className="text-muted text-note">{`${texts.draftsTriggerReason}: ${reason}`}</p>}
            <DraftText name={name} workspacePath={workspacePath} />
            <fieldset disabled={isBusy} className="mt-2.5 flex flex-wrap gap-1.5">
              <Button size="sm" onClick={settle("accepted")}>
                {texts.draftsAccept}
              </Button>
              <Button size="sm" variant="outline" onClick={settle("rejected")}>
                {texts.draftsReject}
              </Button>
              {!settledAction && (
                <Button size="sm" variant="ghost" onClick={defer}>
                  {texts.defer}
                </Button>
              )}
              <Button size="sm" variant="ghost" className="ml-auto" onClick={settle("rejected-category")}>
                {texts.rejectCategory}
              </Button>
            </fieldset>
          </>
        )}
      </div>
    </section>
  );
}

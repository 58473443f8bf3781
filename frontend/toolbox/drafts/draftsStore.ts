import { create } from "zustand";
import type { ChatToolCall } from "../../../shared/conversation.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { getTexts } from "../../shell/i18n/language.ts";
import { skillReviewTexts } from "../../shell/i18n/texts/skillReview.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { failureText, showFailure } from "../../shell/toasts/showFailure.ts";
import { discoveryWorkspace, refreshDiscovery } from "../discovery/discoveryStore.ts";
import { isBlocked } from "./categoryBlocks.ts";
import {
  emptyExpiredTrash,
  listDrafts,
  moveDraftToSkills,
  moveDraftToTrash,
  type SkillDraftRecord,
} from "./draftFiles.ts";

const log = createLogger("skill-drafts");

export type Verdict = Exclude<ChatToolCall["noticeCardAction"], "deferred" | undefined>;

/** The drafts of the current workspace, the newest first. */
export const useSkillDraftsStore = create<{ drafts: SkillDraftRecord[] }>()(() => ({ drafts: [] }));

/** The number of the latest `sweepDrafts` call, and of the one whose drafts are shown. */
let latestSweep = 0;
let shownSweep = 0;

/** Accepts or rejects a draft. Resolves with whether that has worked; a failure is shown to the user. */
export async function settleDraft(name: string, workspacePath: string, verdict: Verdict): Promise<boolean> {
  try {
    await moveDraft(name, workspacePath, verdict);
    return true;
  } catch (error) {
    const { draftsAcceptError, draftsRejectError } = getTexts(skillReviewTexts);
    showFailure(
      verdict === "accepted" ? draftsAcceptError : draftsRejectError,
      `${name}: ${failureText(error)}`,
    );
    return false;
  } finally {
    await sweepDrafts(workspacePath);
  }
}

/** Moves expired and unwanted drafts to the trash, and lists the remaining ones. Never rejects. */
export async function sweepDrafts(workspacePath = discoveryWorkspace()): Promise<void> {
  const sweep = ++latestSweep;
  try {
    const drafts: SkillDraftRecord[] = [];
    for (const draft of workspacePath ? await listDrafts(workspacePath) : []) {
      const isUnwanted = isBlocked(draft.skillName);
      if (!isUnwanted && draft.expiresAt > Date.now()) drafts.push(draft);
      // If a draft cannot be moved to the trash now, the next sweep tries again.
      else
        await moveDraft(
          draft.skillName,
          draft.workspacePath,
          isUnwanted ? "rejected-category" : "rejected",
        ).catch(() => {});
    }
    // If a later call of this function has ended before this one, its list is newer. This one would bring back drafts
    // that the user has accepted or rejected since.
    if (workspacePath === discoveryWorkspace() && sweep > shownSweep) {
      shownSweep = sweep;
      useSkillDraftsStore.setState({ drafts });
    }
    if (workspacePath) await emptyExpiredTrash(workspacePath);
  } catch (error) {
    log.warn("The drafts could not be swept", error);
  }
}

async function moveDraft(name: string, workspacePath: string, verdict: Verdict): Promise<void> {
  if (verdict === "accepted") {
    await moveDraftToSkills(name, workspacePath);
    await refreshDiscovery();
  } else {
    await moveDraftToTrash(name, workspacePath);
  }
  settleCardsForSkill(name, workspacePath, verdict);
}

/**
 * Marks the skill's proposal cards as settled in all conversations that are loaded. Any other card checks its draft
 * when it is drawn.
 */
export function settleCardsForSkill(name: string, workspacePath: string, verdict: Verdict): void {
  const { conversations, setToolCallNoticeCardAction } = useChatStore.getState();
  for (const [conversationId, { messages }] of Object.entries(conversations)) {
    for (const message of messages) {
      if (message.role !== "assistant") continue;
      for (const { id, noticeCard: card, noticeCardAction = "deferred" } of message.toolCalls ?? []) {
        const isItsCard =
          card?.type === "skill-proposal" && card.id === name && card.workspacePath === workspacePath;
        if (isItsCard && noticeCardAction === "deferred") {
          setToolCallNoticeCardAction(conversationId, message.id, id, verdict);
        }
      }
    }
  }
}

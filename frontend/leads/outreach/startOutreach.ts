import type { OutreachCampaign, OutreachSendMode } from "../../../shared/leads/outreach.ts";
import { isAutoCreatedScratchWorkspace } from "../../../shared/workspacePaths.ts";
import { openConversation } from "../../chat/openConversation.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { useWorkspaceStore } from "../../conversations/workspace/workspaceStore.ts";
import { runBackendChat } from "../../run/backendChat.ts";
import { format, getTexts } from "../../shell/i18n/language.ts";
import { leadTexts } from "../../shell/i18n/texts/leads.ts";
import { onFlush } from "../../shell/pageLifecycle.ts";
import { failureText, showFailure } from "../../shell/toasts/showFailure.ts";
import { storeSelection } from "../companyActions.ts";
import { leadManagementClient } from "../leadManagementClient.ts";
import { reporting, type SingleCompany, useLeadPageStore } from "../leadPageStore.ts";
import { NO_SELECTION } from "../list/selection.ts";
import { buildOutreachKickoff } from "./buildOutreachKickoff.ts";

/** Resolves once the campaign has been created. If that fails, the dialog stays open and the companies stay ticked. */
export function createSelectionAndDevelop(sendMode: OutreachSendMode, single?: SingleCompany): Promise<void> {
  return reporting(async () => {
    const { page } = getTexts(leadTexts);
    const selection = await storeSelection(single, page.developSelectionTitle);
    const { createConversation, deleteConversation } = useChatStore.getState();
    const { currentPath } = useWorkspaceStore.getState();
    // A folder that was created automatically belongs to one conversation, so the outreach gets its own.
    const isChosen = currentPath && !isAutoCreatedScratchWorkspace(currentPath);
    const conversationId = createConversation(isChosen ? currentPath : null, { skipActivate: true });
    const campaign = await leadManagementClient
      .createOutreachCampaign({ selectionId: selection.id, sendMode, conversationId })
      .catch((error) => {
        deleteConversation(conversationId);
        throw error;
      });
    useLeadPageStore.setState({ outreachSetup: undefined, selection: NO_SELECTION });
    // The user is in the conversation by then, and would not see an error on this page.
    const ended = startSkillOutreach(campaign, conversationId).catch((error) =>
      showFailure(page.developFailed, error),
    );
    // Closing the window stops the run. The window then waits until the campaign's jobs have been marked as failed.
    void ended.then(onFlush(() => ended));
  });
}

/** One run of the agent works through all jobs of the campaign. However it ends, no job stays "running". */
async function startSkillOutreach(campaign: OutreachCampaign, conversationId: string): Promise<void> {
  const title = format(getTexts(leadTexts).page.developConversationTitle, { title: campaign.title });
  useChatStore.getState().renameConversation(conversationId, title);
  openConversation(conversationId);
  let reason: string | undefined;
  try {
    await runBackendChat(conversationId, buildOutreachKickoff(campaign), {
      origin: { kind: "campaign" },
      beforeModel: () => leadManagementClient.startOutreachJobs(campaign.id, conversationId),
    });
  } catch (error) {
    reason = failureText(error);
    throw error;
  } finally {
    await leadManagementClient.failOutreachJobs(campaign.id, reason);
  }
}

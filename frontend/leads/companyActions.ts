// What the user can do with the ticked companies, or with a single one.
import type { LeadSelection } from "../../shared/leads/companies.ts";
import { navigateToChatWithInput } from "../chat/openConversation.ts";
import { requestFrontendConfirmation } from "../shell/confirmation/FrontendConfirmationService.ts";
import { format, getTexts } from "../shell/i18n/language.ts";
import { leadTexts } from "../shell/i18n/texts/leads.ts";
import { leadManagementClient } from "./leadManagementClient.ts";
import { refresh, refreshCompany, reporting, type SingleCompany, useLeadPageStore } from "./leadPageStore.ts";
import { choiceOf, countOf, NO_SELECTION } from "./list/selection.ts";
import { batchTitle, labelOf, withCount } from "./vocabulary.ts";

const { getState, setState } = useLeadPageStore;

function currentSelection() {
  const { selection, companyFilters, total } = getState();
  return { choice: choiceOf(selection, companyFilters, total), count: countOf(selection, total) };
}

export function changeCompanyStatus(id: string, lifecycleStatus: string): Promise<void> {
  return reporting(async () => {
    await leadManagementClient.updateCompany(id, { lifecycleStatus });
    await refreshCompany(id);
  });
}

/** Replaces the status of all chosen companies. Of "all results" the user has seen only a few, so he has to confirm. */
export async function updateSelectedStatus(lifecycleStatus: string): Promise<void> {
  const { choice, count } = currentSelection();
  const { page } = getTexts(leadTexts);
  if (choice.companyQuery) {
    const status = labelOf("status", lifecycleStatus);
    const isConfirmed = await requestFrontendConfirmation({
      title: format(page.setStatusTitle, { status }),
      message: withCount(page.setStatusMessage, count),
      confirmText: page.setStatus,
      variant: "danger",
    });
    if (!isConfirmed) return;
  }
  await changeInBulk(() => leadManagementClient.updateCompaniesStatus({ lifecycleStatus, ...choice }));
}

export async function cleanupSelected(): Promise<void> {
  const { choice, count } = currentSelection();
  const { page, common } = getTexts(leadTexts);
  const isConfirmed = await requestFrontendConfirmation({
    title: page.deleteSelectedTitle,
    message: withCount(page.deleteSelectedMessage, count),
    confirmText: common.moveToTrash,
    variant: "danger",
  });
  if (!isConfirmed) return;
  await changeInBulk(async () => {
    await leadManagementClient.executeCleanup({ rules: ["selected"], ...choice });
    setState({ selectedCompanyId: undefined });
  });
}

/** Runs a change of all ticked companies. If it fails, they stay ticked, and the user can try again. */
function changeInBulk(change: () => Promise<unknown>): Promise<void> {
  return reporting(async () => {
    setState({ loading: true });
    await change().finally(() => setState({ loading: false }));
    setState({ selection: NO_SELECTION });
    await refresh();
  });
}

/**
 * Stores the companies of an action as a selection, which the agent can read. It is named after the single company or
 * the open search batch, otherwise after the number of companies.
 */
export function storeSelection(
  single: SingleCompany | undefined,
  titleWithCount: string,
): Promise<LeadSelection> {
  const { activeBatch } = getState();
  const { choice, count } = currentSelection();
  return leadManagementClient.createSelection({
    ...(single ? { companyIds: [single.id] } : choice),
    title: single?.title ?? (activeBatch ? batchTitle(activeBatch) : withCount(titleWithCount, count)),
    taskId: activeBatch?.id,
  });
}

/** Writes a request to the agent into the composer of a new conversation. The user sends it himself. */
export function createSelectionAndEnrich(single?: SingleCompany): Promise<void> {
  return reporting(async () => {
    const { page } = getTexts(leadTexts);
    const { id, title } = await storeSelection(single, page.enrichSelectionTitle);
    navigateToChatWithInput(format(page.enrichRequest, { id, title: title ?? "" }));
  });
}

export function openOutreachSetup(single?: SingleCompany): void {
  setState({ outreachSetup: { single }, error: "" });
}

// What the user does with the ticked companies, or with one.
import type { LeadSelection } from "../../shared/leads/companies.ts";
import { navigateToChatWithInput } from "../chat/openConversation.ts";
import { requestFrontendConfirmation } from "../shell/confirmation/FrontendConfirmationService.ts";
import { getTexts } from "../shell/i18n/language.ts";
import { leadTexts } from "../shell/i18n/texts/leads.ts";
import { leadManagementClient } from "./leadManagementClient.ts";
import { refresh, refreshCompany, reporting, type SingleCompany, useLeadPageStore } from "./leadPageStore.ts";
import { choiceOf, countOf, NO_SELECTION } from "./list/selection.ts";
import { withCount } from "./vocabulary.ts";

const { getState, setState } = useLeadPageStore;

function currentSelection() {
  const { selection, companyFilters, total } = getState();
  return { choice: choiceOf(selection, companyFilters), count: countOf(selection, total) };
}

export function changeCompanyStatus(id: string, lifecycleStatus: string): Promise<void> {
  return reporting(async () => {
    await leadManagementClient.updateCompany(id, { lifecycleStatus });
    await refreshCompany(id);
  });
}

export function updateSelectedStatus(lifecycleStatus: string): Promise<void> {
  return changeInBulk(() =>
    leadManagementClient.updateCompaniesStatus({ lifecycleStatus, ...currentSelection().choice }),
  );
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

/** A failure leaves the selection as it is, for another try. */
function changeInBulk(change: () => Promise<unknown>): Promise<void> {
  return reporting(async () => {
    setState({ loading: true });
    await change().finally(() => setState({ loading: false }));
    setState({ selection: NO_SELECTION });
    await refresh();
  });
}

/** Stores whom an action is about, for the agent to read. Outside a batch the ticked ones are named by their count. */
export function storeSelection(
  single: SingleCompany | undefined,
  titleWithCount: string,
): Promise<LeadSelection> {
  const { activeBatch } = getState();
  const { choice, count } = currentSelection();
  return leadManagementClient.createSelection({
    ...(single ? { companyIds: [single.id] } : choice),
    title: single?.title ?? activeBatch?.title ?? withCount(titleWithCount, count),
    taskId: activeBatch?.id,
  });
}

/** Nothing is sent: the request stands in the composer of a new conversation. */
export function createSelectionAndEnrich(single?: SingleCompany): Promise<void> {
  return reporting(async () => {
    const { id, title } = await storeSelection(single, getTexts(leadTexts).page.enrichSelectionTitle);
    navigateToChatWithInput(
      `请读取客户选择集 ${id}（${title}），逐家公司检查并补全：简介、企业邮箱、电话、公开社媒，以及官网/域名、国家地区、主营业务、联系人和职位。` +
        "优先使用客户库已有资料，缺失部分统一通过内置浏览器获取：有官网的，打开官网逐页核实；没有官网的，用浏览器快速搜索该公司并分析公开信息。" +
        "有领英主页的，用其领英号通过决策人挖掘专家调用 contact_by_linkedin 获取职位信息，不调用其他查询工具。" +
        "把可靠结果写回客户库，冲突信息不要直接覆盖，未找到或需要人工确认的项目逐条说明，不要编造事实。",
    );
  });
}

export function openOutreachSetup(single?: SingleCompany): void {
  setState({ outreachSetup: { single }, error: "" });
}

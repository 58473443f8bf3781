import { listKnowledgeBase } from "./knowledgeBaseClient.ts";
import type { KbInfo } from "./records.ts";

const PAGE_SIZE = 100;

/** Of all the account's knowledge bases, those that are switched on and hold documents. Fails when the service does. */
export async function getEnabledKbs(): Promise<KbInfo[]> {
  const bases: KbInfo[] = [];
  for (let PageNum = 1; ; PageNum++) {
    const { Result, Data, MessageText } = await listKnowledgeBase({ PageNum, PageSize: PAGE_SIZE });
    if (Result !== true)
      throw new Error(String(MessageText || "The service did not list the knowledge bases"));
    bases.push(...(Data?.List ?? []));
    if (!Data?.List?.length || bases.length >= Data.Total) break;
  }
  return bases.filter(({ Status, DocCount }) => Status === "active" && DocCount > 0);
}

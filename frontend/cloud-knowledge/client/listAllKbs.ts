import { listKnowledgeBase } from "./knowledgeBaseClient.ts";
import type { KbInfo } from "./records.ts";

const PAGE_SIZE = 100;

/** All knowledge bases of the account. Rejects when the service fails or refuses. */
export async function listAllKbs(): Promise<KbInfo[]> {
  const bases: KbInfo[] = [];
  for (let PageNum = 1; ; PageNum++) {
    const { Result, Data, MessageText } = await listKnowledgeBase({ PageNum, PageSize: PAGE_SIZE });
    if (Result !== true)
      throw new Error(String(MessageText || "The service did not list the knowledge bases"));
    bases.push(...(Data?.List ?? []));
    if (!Data?.List?.length || bases.length >= Data.Total) return bases;
  }
}

/** Whether the knowledge base is switched on and has documents. */
export const isEnabled = ({ Status, DocCount }: KbInfo) => Status === "active" && DocCount > 0;

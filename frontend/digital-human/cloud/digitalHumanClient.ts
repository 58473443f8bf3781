import { type AccountApiEnvelope, askAccountService, authHeaders } from "../../account/accountClient.ts";
import { useAuthStore } from "../../account/authStore.ts";
import type { DigitalHumanProduct } from "../products/DigitalHumanProduct.ts";

// As the service writes them.

export interface DigitalHumanAccount {
  /** "已开通", "已过期", "已禁用" or "未开通". */
  Status: string;
  /** Begins with a date; empty when the service never expires. */
  ExpireTime?: string;
  ProductCount: number;
}

export interface ApiProductItem {
  Id: string;
  ProductType: DigitalHumanProduct["id"];
  Name: string;
  WakeWord: string;
  SdkShareCode: string;
  SdkDisplayInstanceID: string;
}

/** Nothing when there is no answer, or nobody is signed in. */
async function ask<Data>(
  path: string,
  form?: Record<string, string>,
): Promise<AccountApiEnvelope<Data> | undefined> {
  const { user } = useAuthStore.getState();
  if (!user) return undefined;
  return askAccountService(`/api/digitalHuman/${path}`, { form, headers: authHeaders(user) });
}

export const fetchDigitalHumanAccount = () => ask<DigitalHumanAccount>("account");

export const fetchDigitalHumanProducts = () => ask<{ List?: ApiProductItem[] }>("products");

export const updateDigitalHumanProduct = ({
  Id,
  Name,
  WakeWord,
}: Pick<ApiProductItem, "Id" | "Name" | "WakeWord">) => ask("update", { Id: String(Id), Name, WakeWord });

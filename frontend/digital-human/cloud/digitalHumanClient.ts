import { type AccountApiEnvelope, askAccountService, authHeaders } from "../../account/accountClient.ts";
import { useAuthStore } from "../../account/authStore.ts";
import type { DigitalHumanProduct } from "../products/DigitalHumanProduct.ts";

// The names of the fields are those of the service.

export interface DigitalHumanAccount {
  /** "已开通" (active), "已过期" (expired), "已禁用" (disabled) or "未开通" (not activated). */
  Status: string;
  /** A text that begins with a date; empty if the service never expires. */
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

/** Undefined if the service does not answer or nobody is signed in. */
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

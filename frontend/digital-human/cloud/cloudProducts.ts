import { create } from "zustand";
import { hasAccountService } from "../../account/accountClient.ts";
import { isSignedInAs, useAuthStore } from "../../account/authStore.ts";
import type { DigitalHumanProduct } from "../products/DigitalHumanProduct.ts";
import {
  type ApiProductItem,
  type DigitalHumanAccount,
  fetchDigitalHumanAccount,
  fetchDigitalHumanProducts,
} from "./digitalHumanClient.ts";

interface CloudProducts {
  account: DigitalHumanAccount | undefined;
  products: ApiProductItem[];
  isLoading: boolean;
}

const nothing: CloudProducts = { account: undefined, products: [], isLoading: false };

/** What the service for digital humans says about the user's account. Empty if the account has no such service. */
export const useCloudProducts = create<CloudProducts>(() => nothing);

/**
 * Asks the service which digital humans the account has. If that fails, the account counts as having none there: those
 * in the program also work without the service.
 */
export async function loadCloudProducts(): Promise<void> {
  const { user } = useAuthStore.getState();
  if (!user || !hasAccountService()) return useCloudProducts.setState(nothing);
  useCloudProducts.setState({ isLoading: true });
  const [account, products] = await Promise.all([fetchDigitalHumanAccount(), fetchDigitalHumanProducts()]);
  if (!isSignedInAs(user)) return;
  useCloudProducts.setState({
    account: account?.Result === true ? (account.Data ?? undefined) : undefined,
    products: (products?.Result === true && products.Data?.List) || [],
    isLoading: false,
  });
}

export function renameCloudProduct(id: string, change: Pick<ApiProductItem, "Name" | "WakeWord">): void {
  useCloudProducts.setState(({ products }) => ({
    products: products.map((product) => (product.Id === id ? { ...product, ...change } : product)),
  }));
}

export function useApiProductItem(id: DigitalHumanProduct["id"]): ApiProductItem | undefined {
  return useCloudProducts(({ products }) => products.find(({ ProductType }) => ProductType === id));
}

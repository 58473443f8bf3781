/*
 * Keeps the current place in component state and draws one of three pages for it. The list leads
 * to a product's home page and that page to the configuration, and each way back goes one step up.
 * Cloud products are loaded at the start and again when the login name changes.
 */
import { useEffect, useState } from "react";
import { useAuthStore } from "../../account/authStore.ts";
import { loadCloudProducts } from "../cloud/cloudProducts.ts";
import type { DigitalHumanProduct } from "../products/DigitalHumanProduct.ts";
import { ProductConfigPage } from "./ProductConfigPage.tsx";
import { ProductHomePage } from "./ProductHomePage.tsx";
import { ProductList } from "./ProductList.tsx";

/**
 * Only the places beyond the list carry a product, so "list" has to be ruled out before `product`
 * can be read.
 */
type Place = { name: "list" } | { name: "home" | "config"; product: DigitalHumanProduct };

/** Leads from the list of products to one product, and from there to its configuration. */
export default function DigitalHumanPage() {
  const [place, setPlace] = useState<Place>({ name: "list" });
  const loginName = useAuthStore(({ user }) => user?.loginName);
  // biome-ignore lint/correctness/useExhaustiveDependencies: it asks for whoever is signed in
  useEffect(() => {
    void loadCloudProducts();
  }, [loginName]);
  if (place.name === "list") {
    return <ProductList onChoose={(product) => setPlace({ name: "home", product })} />;
  }
  const { product } = place;
  if (place.name === "config") {
    return <ProductConfigPage product={product} onBack={() => setPlace({ name: "home", product })} />;
  }
  return (
    <ProductHomePage
      product={product}
      onBack={() => setPlace({ name: "list" })}
      onConfigure={() => setPlace({ name: "config", product })}
    />
  );
}

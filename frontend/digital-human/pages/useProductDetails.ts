import { useMemo } from "react";
import { useTexts } from "../../shell/i18n/language.ts";
import { marlunTexts } from "../../shell/i18n/texts/marlun.ts";
import { useApiProductItem } from "../cloud/cloudProducts.ts";
import type { ApiProductItem } from "../cloud/digitalHumanClient.ts";
import { useConfigurations } from "../products/configurations.ts";
import type { DigitalHumanConfig, DigitalHumanProduct } from "../products/DigitalHumanProduct.ts";

interface ProductDetails {
  /** The name that the account has for the product, or else the program's own. */
  name: string;
  description: string;
  config: DigitalHumanConfig;
  /** The account's record of the product, if it has one. */
  apiProductItem: ApiProductItem | undefined;
}

export function useProductDetails(product: DigitalHumanProduct): ProductDetails {
  const texts = useTexts(marlunTexts).product;
  const apiProductItem = useApiProductItem(product.id);
  const local = useConfigurations((configurations) => configurations[product.id]) ?? product.defaultConfig;
  const config = useMemo(() => withCloudValues(local, apiProductItem), [local, apiProductItem]);
  return {
    name: apiProductItem?.Name || texts.names[product.id],
    description: texts.descriptions[product.id],
    config,
    apiProductItem,
  };
}

/**
 * Lays the account's values over the local ones. Empty connection values are ignored, but an empty wake word counts: it
 * means that there is none.
 */
function withCloudValues(local: DigitalHumanConfig, item: ApiProductItem | undefined): DigitalHumanConfig {
  if (!item) return local;
  return {
    ...local,
    shareCode: item.SdkShareCode || local.shareCode,
    displayInstanceId: item.SdkDisplayInstanceID || local.displayInstanceId,
    wakeWord: item.WakeWord ?? "",
  };
}

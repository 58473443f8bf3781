import { create } from "zustand";
import { createLogger } from "../../shell/logging/logger.ts";
import { getLocalMarlunConfig, isConfigured, loadProductConfig, saveProductConfig } from "./configFiles.ts";
import type { DigitalHumanConfig, DigitalHumanProduct } from "./DigitalHumanProduct.ts";
import { getAllProducts, getProduct } from "./products.ts";

const log = createLogger("DH Config");

type Configurations = Partial<Record<DigitalHumanProduct["id"], DigitalHumanConfig>>;

/** The configuration of each product, as read from its file. Empty until `loadConfigurations` has settled. */
export const useConfigurations = create<Configurations>(() => ({}));

/** Never fails: if the files cannot be read, the products get their defaults. */
export async function loadConfigurations(): Promise<void> {
  try {
    const loaded: Configurations = {};
    for (const product of getAllProducts()) loaded[product.id] = await loadProductConfig(product);
    useConfigurations.setState(await migrateOldMarlunConfig(loaded));
    log.info("Digital human configs loaded", Object.keys(loaded));
  } catch (error) {
    log.warn("Digital human config load error", error);
    useConfigurations.setState(
      Object.fromEntries(getAllProducts().map(({ id, defaultConfig }) => [id, defaultConfig])),
    );
  }
}

export async function configure(product: DigitalHumanProduct, config: DigitalHumanConfig): Promise<void> {
  await saveProductConfig(product, config);
  useConfigurations.setState({ [product.id]: config });
}

/**
 * When "velmo" was the only product, its file had another name. That old file counts until the new one is filled in.
 */
async function migrateOldMarlunConfig(loaded: Configurations): Promise<Configurations> {
  const product = getProduct("velmo");
  if (!product || (loaded.velmo && isConfigured(loaded.velmo))) return loaded;
  const old = await getLocalMarlunConfig();
  return old ? { ...loaded, velmo: { ...product.defaultConfig, ...old } } : loaded;
}

import { productEdition } from "../../shell/productEdition.ts";
import { serviceAddress } from "../../shell/services.ts";

export function isCloudMailOffered(): boolean {
  return !productEdition.isDomestic && serviceAddress("jov") !== undefined;
}

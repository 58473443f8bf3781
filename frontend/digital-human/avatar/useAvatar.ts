import { useEffect, useState } from "react";
import type { DigitalHumanConfig, DigitalHumanProduct } from "../products/DigitalHumanProduct.ts";
import { MarlunInstance } from "./MarlunInstance.ts";

/** The screen's figure, from its first drawing to its end. `AvatarStage` connects and draws it. */
export function useAvatar(
  productId: DigitalHumanProduct["id"],
  config: DigitalHumanConfig,
): MarlunInstance | undefined {
  const [avatar, setAvatar] = useState<MarlunInstance>();
  useEffect(() => {
    const created = new MarlunInstance(productId, config);
    setAvatar(created);
    return () => created.destroy();
  }, [productId, config]);
  return avatar;
}

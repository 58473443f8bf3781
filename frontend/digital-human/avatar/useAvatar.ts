import { useEffect, useState } from "react";
import type { DigitalHumanConfig, DigitalHumanProduct } from "../products/DigitalHumanProduct.ts";
import { MarlunInstance } from "./MarlunInstance.ts";

/** Makes the avatar of a screen, and destroys it when the screen goes. `AvatarStage` connects and draws it. */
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

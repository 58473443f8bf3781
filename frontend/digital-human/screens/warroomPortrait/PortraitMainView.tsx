import { AvatarStage } from "../../avatar/AvatarStage.tsx";
import { useAvatar } from "../../avatar/useAvatar.ts";
import type { MainViewProps } from "../../products/DigitalHumanProduct.ts";
import { PortraitDashboard } from "./PortraitDashboard.tsx";

/** Always upright, however the display hangs: the avatar in a round window, and below it what the agent works on. */
export default function PortraitMainView({ isShown, ...presented }: MainViewProps) {
  const { product, config } = presented;
  const avatar = useAvatar(product.id, config);
  return (
    <AvatarStage avatar={avatar} size={product.canvasAspectRatio}>
      {isShown && avatar && <PortraitDashboard {...presented} avatar={avatar} />}
    </AvatarStage>
  );
}

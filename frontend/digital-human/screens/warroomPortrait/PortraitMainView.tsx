import { AvatarStage } from "../../avatar/AvatarStage.tsx";
import { useAvatar } from "../../avatar/useAvatar.ts";
import type { MainViewProps } from "../../products/DigitalHumanProduct.ts";

export default function PortraitMainView({ product, config }: MainViewProps) {
  const avatar = useAvatar(product.id, config);
  return <AvatarStage avatar={avatar} size={product.canvasAspectRatio} />;
}

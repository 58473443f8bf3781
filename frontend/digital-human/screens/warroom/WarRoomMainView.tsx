import { AvatarStage } from "../../avatar/AvatarStage.tsx";
import { useAvatar } from "../../avatar/useAvatar.ts";
import type { MainViewProps } from "../../products/DigitalHumanProduct.ts";
import { WarRoomDashboard } from "./WarRoomDashboard.tsx";
import "./warroom.css";

/** The figure on the right, and beside it a panel that shows the task as it runs. */
export default function WarRoomMainView({ isShown, ...presented }: MainViewProps) {
  const { product, config } = presented;
  const avatar = useAvatar(product.id, config);
  return (
    <div className="warroom size-full">
      <AvatarStage avatar={avatar} size={product.canvasAspectRatio}>
        {isShown && avatar && <WarRoomDashboard {...presented} avatar={avatar} />}
      </AvatarStage>
    </div>
  );
}

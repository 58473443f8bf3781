import { AvatarStage } from "../../avatar/AvatarStage.tsx";
import { useAvatar } from "../../avatar/useAvatar.ts";
import { useStageSize } from "../../avatar/useStageSize.ts";
import type { MainViewProps } from "../../products/DigitalHumanProduct.ts";
import { WarRoomDashboard } from "./WarRoomDashboard.tsx";
import "./warroom.css";

/** The avatar and a panel that shows the running task: beside it or, on an upright display, below it. */
export default function WarRoomMainView({ isShown, ...presented }: MainViewProps) {
  const { product, config } = presented;
  const avatar = useAvatar(product.id, config);
  const { isUpright, ...stage } = useStageSize(product.canvasAspectRatio);
  return (
    <div className="warroom size-full" data-layout={isUpright ? "upright" : "wide"}>
      <AvatarStage avatar={avatar} size={stage}>
        {isShown && avatar && (
          <WarRoomDashboard {...presented} avatar={avatar} stage={stage} isUpright={isUpright} />
        )}
      </AvatarStage>
    </div>
  );
}

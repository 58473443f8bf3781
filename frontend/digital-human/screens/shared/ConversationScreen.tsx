/*
 * Joins the avatar's stage with the chat panel that lies on it. The panel reports through `onTurn`
 * whether it has something to show, and that state comes back here as `data-layout`. The panel is
 * mounted once the avatar exists and while the screen is shown.
 */
import { useState } from "react";
import { AvatarStage } from "../../avatar/AvatarStage.tsx";
import { useAvatar } from "../../avatar/useAvatar.ts";
import { useStageSize } from "../../avatar/useStageSize.ts";
import type { MainViewProps } from "../../products/DigitalHumanProduct.ts";
import { MarlunChatPanel, type PanelVariant } from "./MarlunChatPanel.tsx";
import "./conversationScreen.css";

/** At first the avatar fills the screen. The first request makes room for a panel that shows what the agent does. */
export function ConversationScreen({ isShown, ...presented }: MainViewProps & PanelVariant) {
  const { product, config } = presented;
  const avatar = useAvatar(product.id, config);
  const { isUpright, ...size } = useStageSize(product.canvasAspectRatio);
  const [hasTurn, setHasTurn] = useState(false);
  // One of four names, such as `wide-idle` before the first request on a wide stage and
  // `wide-working` after it.
  const layout = `${isUpright ? "upright" : "wide"}-${hasTurn ? "working" : "idle"}`;
  return (
    <div className="conversation-screen size-full" data-layout={layout}>
      <AvatarStage avatar={avatar} size={size}>
        {isShown && avatar && (
          <MarlunChatPanel {...presented} avatar={avatar} isUpright={isUpright} onTurn={setHasTurn} />
        )}
      </AvatarStage>
    </div>
  );
}

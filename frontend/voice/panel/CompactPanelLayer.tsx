import { useEffect, useEffectEvent } from "react";
import { useCompactPanelMode } from "../../shell/compactPanel/useCompactPanelMode.ts";
import { FeatureView } from "../../shell/features/FeatureView.tsx";
import { panelAsked } from "./panelAsked.ts";

const loadPanel = () => import("./CompactPanelPage.tsx");

/** Waits at the root for the voice panel to be asked for. */
export default function CompactPanelLayer() {
  const { open, enter, close } = useCompactPanelMode();
  const onAsked = useEffectEvent(enter);
  useEffect(() => panelAsked.on(() => onAsked()), []);
  return open && <FeatureView quiet load={loadPanel} props={{ onClose: close }} />;
}

import { useEffect, useEffectEvent } from "react";
import { useCompactPanelMode } from "../../shell/compactPanel/useCompactPanelMode.ts";
import { FeatureView } from "../../shell/features/FeatureView.tsx";
import { panelAsked } from "./panelAsked.ts";

const loadPanel = () => import("./CompactPanelPage.tsx");

/** Opens the voice panel when `panelAsked` is emitted. */
export default function CompactPanelLayer() {
  const { open, enter, close } = useCompactPanelMode();
  const onAsked = useEffectEvent(enter);
  useEffect(() => panelAsked.on(() => onAsked()), []);
  return open && <FeatureView quiet load={loadPanel} props={{ onClose: close }} />;
}

import { FeatureView } from "../../shell/features/FeatureView.tsx";
import { closePresentation, loadFrame, usePresentation } from "./presentation.ts";

/** Waits at the root for a product to be presented. */
export default function PresentationLayer() {
  const current = usePresentation((state) => state.current);
  const visit = usePresentation((state) => state.visit);
  const isShown = usePresentation((state) => state.isShown);
  if (!current) return null;
  return (
    <FeatureView
      key={visit}
      quiet
      load={loadFrame}
      props={{ ...current, isShown, onClose: closePresentation }}
    />
  );
}

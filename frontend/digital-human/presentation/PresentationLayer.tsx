import { FeatureView } from "../../shell/features/FeatureView.tsx";
import { closePresentation, loadFrame, usePresentation } from "./presentation.ts";

/** Always mounted at the root of the page. Shows the product that is being presented, if there is one. */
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

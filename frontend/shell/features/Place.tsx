import { FeatureView } from "./FeatureView.tsx";
import { contributionsTo } from "./places.ts";

/** Draws all views that the features have added to one place. It is for places whose views take no props. */
export function Place({
  name,
}: {
  name: "dialogs" | "sidebarFootTools" | "modelServiceCards" | "brandBadges" | "aboutPanels";
}) {
  return contributionsTo(name).map((load, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: the list of features never changes
    <FeatureView key={index} load={load} quiet />
  ));
}

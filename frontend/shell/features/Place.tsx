import { FeatureView } from "./FeatureView.tsx";
import { contributionsTo } from "./places.ts";

/** Draws what the features have put into a place whose views take nothing from it. */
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

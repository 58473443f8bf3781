import type { ComposerToolProps } from "../../shell/features/Feature.ts";
import { FeatureView } from "../../shell/features/FeatureView.tsx";
import { contributionsTo } from "../../shell/features/places.ts";

/** The features' buttons that help with writing, such as dictation. */
export function ComposerTools(props: ComposerToolProps) {
  return contributionsTo("composerTools")
    .filter(({ isOffered }) => isOffered?.() ?? true)
    .map(({ load }, index) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: the list of features never changes
      <FeatureView key={index} load={load} quiet props={props} />
    ));
}

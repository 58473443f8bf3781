import { FeatureView } from "../../shell/features/FeatureView.tsx";
import { contributionsTo } from "../../shell/features/places.ts";

/** Shows which chat platform a conversation came from. */
export function IMPlatformDot({ platform }: { platform: string }) {
  const [load] = contributionsTo("platformBadge");
  return load && <FeatureView load={load} quiet props={{ platform }} />;
}

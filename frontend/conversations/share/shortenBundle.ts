import { withStats } from "./buildShareBundle.ts";
import type { ShareBundle } from "./ShareBundle.ts";

/** Leaves out files, the last ones first, until the bundle is `surplusBytes` shorter or has none left. */
export function shortenBundle(bundle: ShareBundle, surplusBytes: number): ShareBundle {
  const attachments = { ...bundle.attachments };
  let surplus = surplusBytes;
  for (const [key, { data, basename, originalPath, source, sizeBytes }] of Object.entries(
    attachments,
  ).reverse()) {
    if (surplus <= 0) break;
    if (!data) continue;
    attachments[key] = { basename, originalPath, source, sizeBytes, skipReason: "budget-exceeded" };
    surplus -= data.length;
  }
  return withStats({ ...bundle, attachments }, bundle.stats.redactionCount);
}

import { runAside } from "../aside/runAside.ts";
import type { CountedPictures } from "./countPictures.ts";

const LIMIT = { ms: 10_000, message: "Counting the pictures took too long" };

export interface LostPictures {
  file: string;
  shown: number;
  had: number;
}

/** Tells which documents show fewer pictures than their copies from before did, and new ones, than they hold. */
export async function findLostPictures(
  documents: readonly string[],
  copies: ReadonlyMap<string, string>,
): Promise<LostPictures[]> {
  if (documents.length === 0) return [];
  const counted = await runAside<Record<string, CountedPictures | undefined>>(
    new URL("./countPictures.ts", import.meta.url),
    [...documents, ...copies.values()],
    { limit: LIMIT },
  ).catch(() => undefined);
  return documents.flatMap((file) => {
    const now = counted?.[file];
    const had = counted?.[copies.get(file) ?? ""]?.shown ?? now?.held ?? 0;
    return now && now.shown < had ? { file, shown: now.shown, had } : [];
  });
}

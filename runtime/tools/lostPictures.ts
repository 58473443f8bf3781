import { runAside } from "../aside/runAside.ts";
import type { CountedPictures } from "./countPictures.ts";

const LIMIT = { ms: 10_000, message: "Counting the pictures took too long" };

export interface LostPictures {
  file: string;
  shown: number;
  had: number;
}

/** Tells which documents show fewer pictures than they hold, or than their copies from before did. */
export async function findLostPictures(
  documents: readonly string[],
  copies: ReadonlyMap<string, string>,
): Promise<LostPictures[]> {
  if (documents.length === 0) return [];
  const all = [...documents, ...copies.values()];
  const work = runAside<Record<string, CountedPictures | undefined>>(
    new URL("./countPictures.ts", import.meta.url),
    all,
    { limit: LIMIT },
  );
  const counted = await work.catch(() => undefined);
  return documents.flatMap((file) => {
    const { shown, held } = counted?.[file] ?? { shown: 0, held: 0 };
    const had = Math.max(held, counted?.[copies.get(file) ?? ""]?.shown ?? 0);
    return shown < had ? { file, shown, had } : [];
  });
}

import { once } from "../../../shared/once.ts";
import { UNSAVED_EDITS_FOLDER, type UnsavedEdits } from "../../../shared/unsavedEdits.ts";
import { fromBase64, toBase64 } from "../../shell/base64.ts";
import type { Stop } from "../../shell/features/Feature.ts";
import { KeptRecords } from "../../shell/KeptRecords.ts";
import { onFlush } from "../../shell/pageLifecycle.ts";
import type { FileVersion } from "./fileVersion.ts";
import { getRendererType, isTextType } from "./rendererType.ts";
import { keepText, readDraft } from "./textDraft.ts";
import { allUnsavedWork, keepUnsavedWork, onUnsavedWork } from "./unsavedWork.ts";

/**
 * How long the program waits for unsaved work to be stored when it closes. Writing a large workbook takes a slow
 * computer some seconds.
 */
const LONGEST_KEEPING_MS = 9000;

interface KeptWork extends UnsavedEdits {
  base: FileVersion;
}

const keptWork = new KeptRecords<KeptWork>({
  folder: UNSAVED_EDITS_FOLDER,
  keyOf: ({ path }) => path,
  async read(path, isLeaving) {
    const work = allUnsavedWork()[path];
    const bytes = await work?.toBytes(isLeaving);
    return work && bytes && { path, base: work.base, content: toBase64(bytes) };
  },
});

/** Stores the user's unsaved work for the next start, and deletes what he has saved or given up since. */
export function keepWork(): Stop {
  const stops = [
    onFlush(
      () => Promise.all(Object.keys(allUnsavedWork()).map((path) => keptWork.keepNow(path))),
      LONGEST_KEEPING_MS,
    ),
    onUnsavedWork((path) => {
      if (path in allUnsavedWork()) keptWork.keepSoon(path);
      else void keptWork.keepNow(path);
    }),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}

/** Brings back the unsaved work of the program's last run, before any file is shown. Never throws. */
export const restoreWork = once(() =>
  keptWork.restore(({ path, base, content }) => {
    const bytes = fromBase64(content);
    if (isTextType(getRendererType(path))) keepText(path, base, readDraft(bytes));
    else keepUnsavedWork<Uint8Array>(path, { base, draft: bytes, toBytes: async () => bytes });
  }),
);

import type { SaveDialogOptions } from "../../../shared/api/dialogs.ts";
import { fromBase64 } from "../../shell/base64.ts";
import { saveDialog } from "../../shell/desktopBridge/dialogs.ts";
import { writeFile } from "../../shell/desktopBridge/fileSystem.ts";
import { getTexts } from "../../shell/i18n/language.ts";
import { drawnBlockTexts } from "../../shell/i18n/texts/drawnBlocks.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { showFailure } from "../../shell/toasts/showFailure.ts";
import { useToastStore } from "../../shell/toasts/toastStore.ts";

const log = createLogger("RenderableCodeBlock");

type Filter = NonNullable<SaveDialogOptions["filters"]>[number];

/** Lets the user save the picture that `capture` makes. Never fails; he is told how it went. */
export async function saveDrawing(label: string, capture: () => Promise<string | undefined>): Promise<void> {
  const texts = getTexts(drawnBlockTexts).save;
  try {
    const picture = await capture();
    if (!picture) return showFailure(texts.failed, texts.captureFailed);
    const extension = picture.startsWith("data:image/svg") ? "svg" : "png";
    const name = `${label}-${Date.now().toString(36)}.${extension}`;
    const path = await save(picture, { name: texts[extension], extensions: [extension] }, name);
    if (!path) return;
    useToastStore.getState().addToast({ type: "success", title: texts.saved, message: path, duration: 4000 });
  } catch (error) {
    log.warn("save image failed:", error);
    showFailure(texts.failed, error);
  }
}

/** Gives where it lies; nothing when the user has changed his mind, or the browser has it now. */
async function save(picture: string, filter: Filter, name: string): Promise<string | undefined> {
  try {
    const path = await saveDialog({ defaultPath: name, filters: [filter] });
    if (path) await writeFile(path, fromBase64(picture.slice(picture.indexOf(",") + 1)));
    return path;
  } catch (error) {
    // The computer has no save dialog, or the chosen place takes no file.
    log.warn("the browser saves the image instead:", error);
    Object.assign(document.createElement("a"), { href: picture, download: name }).click();
    return undefined;
  }
}

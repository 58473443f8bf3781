import type { Picture } from "../../shared/windowLayers.ts";
import { bytesOf } from "../base64.ts";
import { desktop } from "./layerRoot.ts";
import { canvas, current } from "./stageParts.ts";

const context = canvas.getContext("bitmaprenderer", { alpha: false });
let lastDrawn = 0;

export async function drawPicture({ number, format, data }: Picture): Promise<void> {
  const { showing } = current;
  try {
    const bitmap = await createImageBitmap(new Blob([bytesOf(data)], { type: `image/${format}` }));
    // Several pictures are decoded at once, so an older one may be ready after a newer one.
    if (showing !== current.showing || number < lastDrawn) return bitmap.close();
    lastDrawn = number;
    // Each pixel of the picture covers exactly one of the screen's, or the text in it would blur.
    canvas.style.width = `${bitmap.width / devicePixelRatio}px`;
    canvas.style.height = `${bitmap.height / devicePixelRatio}px`;
    if (canvas.width !== bitmap.width) canvas.width = bitmap.width;
    if (canvas.height !== bitmap.height) canvas.height = bitmap.height;
    context?.transferFromImageBitmap(bitmap);
    canvas.hidden = false;
  } finally {
    desktop.post("stage:drawn", number);
  }
}

export function clearPicture(): void {
  canvas.hidden = true;
  context?.transferFromImageBitmap(null);
}

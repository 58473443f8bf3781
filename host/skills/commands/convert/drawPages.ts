import { mkdtemp, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { openPdf } from "../../../files/openPdf.ts";

/** In pixels. Large enough for a model to read the small print of an invoice. */
const LONGEST_SIDE = 2000;
const MOST_PAGES = 20;

interface Canvas {
  toBuffer(type: "image/jpeg", quality: number): Buffer;
}

/** Draws pages of a PDF as pictures, for a model to look at. Returns the paths of the pictures. */
export async function drawPages(
  pdf: Uint8Array,
  first: number,
): Promise<{ pictures: string[]; pageCount: number }> {
  const loading = openPdf(new Uint8Array(pdf));
  const document = await loading.promise;
  const folder = await mkdtemp(join(tmpdir(), "pages-"));
  const pictures: string[] = [];
  for (let number = first; number <= document.numPages && pictures.length < MOST_PAGES; number++) {
    const page = await document.getPage(number);
    const { width, height } = page.getViewport({ scale: 1 });
    const viewport = page.getViewport({ scale: LONGEST_SIDE / Math.max(width, height) });
    const factory = document.canvasFactory as { create(width: number, height: number): { canvas: Canvas } };
    const { canvas } = factory.create(viewport.width, viewport.height);
    // The cast is needed because the library's types only allow the canvas of a web page.
    await page.render({ canvas: canvas as never, viewport }).promise;
    const path = join(folder, `${number}.jpg`);
    await writeFile(path, canvas.toBuffer("image/jpeg", 85));
    pictures.push(path);
  }
  await loading.destroy();
  return { pictures, pageCount: document.numPages };
}

export async function countPages(pdf: Uint8Array): Promise<number> {
  const loading = openPdf(new Uint8Array(pdf));
  const { numPages } = await loading.promise;
  await loading.destroy();
  return numPages;
}

import { readFile } from "node:fs/promises";
import { OfficePackage } from "../../shared/workbook/OfficePackage.ts";
import { answerAside } from "../aside/runAside.ts";

/** A picture that was taken out of a text by mistake often lies in the file still. */
export interface CountedPictures {
  shown: number;
  held: number;
}

answerAside(async (files: readonly string[]) => {
  const counted = files.map(async (file) => [file, await countPictures(file).catch(() => undefined)]);
  return Object.fromEntries(await Promise.all(counted));
});

async function countPictures(file: string): Promise<CountedPictures> {
  const document = await OfficePackage.open(await readFile(file));
  const counted = { shown: 0, held: 0 };
  for (const name of document.names) {
    const [, folder, part] = /^(.*)_rels\/(.+)\.rels$/i.exec(name) ?? [];
    const owner = `${folder}${part}`;
    if (!part || !document.has(owner)) continue;
    const pictures = (await document.relationships(owner)).filter(({ type }) => type === "image");
    const text = pictures.length > 0 ? await document.text(owner) : "";
    counted.held += pictures.length;
    counted.shown += pictures.filter(({ id }) => text.includes(`"${id}"`)).length;
  }
  return counted;
}

// For the agent's own scripts: import { excelize, newBook, openBook } from "tavo/workbook".
import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { type Chart, init, type NewFile, type Style } from "excelize-wasm";
import { changeCells } from "../../../shared/workbook/changeCells.ts";
import { placeFile } from "../placeFile.ts";
import { tellWithoutResult } from "../tellWithoutResult.ts";
import { readPhoto } from "./readPhoto.ts";

type Method = (...values: unknown[]) => { error?: string | null };
type Methods = { [name in keyof NewFile]: NewFile[name] };

const program = createRequire(import.meta.url).resolve("excelize-wasm/excelize.wasm.gz");
export const excelize = await init(program);

export const newBook = () => forScripts(excelize.NewFile());
export const openBook = (path: string) => forScripts(excelize.OpenReader(readFileSync(path)));

/** The library returns its errors. A script that goes on would leave a workbook that lacks something. */
function throwing(name: string, method: Method): Method {
  return (...values) => {
    const result = method(...values);
    if (result.error) throw new Error(`${name}: ${result.error}`);
    return result;
  };
}

function forScripts(file: NewFile) {
  if (file.error) throw new Error(file.error);
  const methods = Object.entries(file).filter(([, member]) => typeof member === "function");
  const book = Object.fromEntries(methods.map(([name, method]) => [name, throwing(name, method)]));
  const { AddChart, AddPictureFromBytes, GetDefaultFont, NewStyle, ...others } = book as unknown as Methods;
  const font = { Family: GetDefaultFont().fontName, Color: "#000000" };
  const pictures: [sheet: string, cell: string, path: string][] = [];
  return {
    ...others,
    /** What a font lacks is not taken from the workbook's own, but left to each program. */
    NewStyle: ({ Font, ...style }: Style) =>
      NewStyle({ ...style, ...(Font && { Font: { ...font, Size: 11, ...Font } }) }),
    /** By itself the library writes along the axes in a grey that nobody can read. */
    AddChart: (sheet: string, cell: string, { XAxis, YAxis, ...chart }: Chart) =>
      AddChart(sheet, cell, { ...chart, XAxis: { Font: font, ...XAxis }, YAxis: { Font: font, ...YAxis } }),
    /** As large as its cell will be. */
    AddPicture: (sheet: string, cell: string, path: string) => void pictures.push([sheet, cell, path]),
    /** With the results of the formulas: phones and previews of mails take them from the file. */
    async save(path: string) {
      for (const [sheet, cell, photo] of pictures.splice(0)) {
        const { data, format } = await readPhoto(photo);
        AddPictureFromBytes(sheet, cell, {
          Extension: `.${format}`,
          File: data,
          Format: { AutoFit: true, LockAspectRatio: true, Positioning: "oneCell", OffsetX: 3, OffsetY: 3 },
          InsertType: excelize.PictureInsertTypePlaceOverCells,
        });
      }
      others.UpdateLinkedValue();
      const { bytes, withoutResult } = await changeCells(others.WriteToBuffer().buffer as Uint8Array, {});
      await placeFile(path, bytes);
      console.log(path);
      tellWithoutResult(withoutResult);
    },
  };
}

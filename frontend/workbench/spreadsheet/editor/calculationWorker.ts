import { LocaleType, Univer } from "@univerjs/core";
import { UniverSheetsCoreWorkerPreset } from "@univerjs/preset-sheets-core/worker";
import { UniverSheetsFilterWorkerPreset } from "@univerjs/preset-sheets-filter/worker";

const univer = new Univer({ locale: LocaleType.ZH_CN });
// Totals of what is shown need the filters here too.
const presets = [UniverSheetsCoreWorkerPreset(), UniverSheetsFilterWorkerPreset()];
for (const entry of presets.flatMap((preset) => preset.plugins)) {
  const [plugin, options] = [entry].flat() as [never, never];
  univer.registerPlugin(plugin, options);
}

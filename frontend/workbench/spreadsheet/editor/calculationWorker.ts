import { LocaleType, Univer } from "@univerjs/core";
import { UniverSheetsCoreWorkerPreset } from "@univerjs/preset-sheets-core/worker";

const univer = new Univer({ locale: LocaleType.ZH_CN });
for (const entry of UniverSheetsCoreWorkerPreset().plugins) {
  const [plugin, options] = [entry].flat() as [never, never];
  univer.registerPlugin(plugin, options);
}

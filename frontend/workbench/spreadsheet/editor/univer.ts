import {
  type ILanguagePack,
  IResourceManagerService,
  IUndoRedoService,
  LocaleType,
  Univer,
  UniverInstanceType,
} from "@univerjs/core";
import { FUniver } from "@univerjs/core/facade";
import { UniverSheetsConditionalFormattingPreset } from "@univerjs/preset-sheets-conditional-formatting";
import { UniverSheetsCorePreset } from "@univerjs/preset-sheets-core";
import { UniverSheetsDataValidationPreset } from "@univerjs/preset-sheets-data-validation";
import { UniverSheetsFilterPreset } from "@univerjs/preset-sheets-filter";
import { UniverSheetsFindReplacePreset } from "@univerjs/preset-sheets-find-replace";
import { UniverSheetsHyperLinkPreset } from "@univerjs/preset-sheets-hyper-link";
import { UniverSheetsNotePreset } from "@univerjs/preset-sheets-note";
import { UniverSheetsSortPreset } from "@univerjs/preset-sheets-sort";
import { UniverSheetsTablePreset } from "@univerjs/preset-sheets-table";
import { UniverSheetsThreadCommentPreset } from "@univerjs/preset-sheets-thread-comment";
import { defaultTheme } from "@univerjs/themes";
import { openDocumentLink } from "../../../shell/desktopBridge/documentLinks.ts";
import { getLocale } from "../../../shell/i18n/language.ts";
import { REFUSED_MENU_ENTRIES } from "./refusedCommands.ts";
import { WORKBOOK_ID } from "./toEditorSnapshot.ts";

interface EditorLanguage {
  locale: LocaleType;
  words: ILanguagePack;
}

/** The editor in the language of the page. */
export async function loadLanguage(): Promise<EditorLanguage> {
  return getLocale() === "zh-CN"
    ? { locale: LocaleType.ZH_CN, words: (await import("./words/chinese.ts")).default }
    : { locale: LocaleType.EN_US, words: (await import("./words/english.ts")).default };
}

export type Editor = ReturnType<typeof startUniver>;

/** Makes an editor without a workbook. Read by `import()`: it is by far the largest module of the pages. */
export function startUniver(container: HTMLElement, workerURL: Worker, { locale, words }: EditorLanguage) {
  const univer = new Univer({
    locale,
    locales: { [locale]: words },
    theme: defaultTheme,
  });
  const presets = [
    UniverSheetsCorePreset({
      container,
      workerURL,
      ribbonType: "simple",
      // In a narrow panel there is room for the sheets' names alone. Ctrl and the wheel change the size.
      footer: { zoomSlider: false, menus: false, addSheetButtonConfig: { show: false } },
      disableAutoFocus: true,
      menu: Object.fromEntries(REFUSED_MENU_ENTRIES.map((entry) => [entry, { hidden: true }])),
    }),
    UniverSheetsConditionalFormattingPreset(),
    UniverSheetsDataValidationPreset(),
    UniverSheetsFilterPreset(),
    UniverSheetsFindReplacePreset(),
    UniverSheetsSortPreset(),
    UniverSheetsTablePreset(),
    UniverSheetsHyperLinkPreset({ urlHandler: { navigateToOtherWebsite: openDocumentLink } }),
    UniverSheetsNotePreset(),
    UniverSheetsThreadCommentPreset(),
  ];
  // Two presets can bring the same plug-in; the later one knows how it is to be set up.
  const plugins = new Map(
    presets
      .flatMap((preset) => preset.plugins)
      .map((entry) => {
        const [plugin, options] = [entry].flat() as [never, never];
        return [(plugin as { pluginName: string }).pluginName, [plugin, options] as const];
      }),
  );
  for (const [plugin, options] of plugins.values()) univer.registerPlugin(plugin, options);
  const services = univer.__getInjector();
  return {
    univer,
    api: FUniver.newAPI(univer),
    undo: services.get(IUndoRedoService),
    /** What the plug-ins keep of the workbook: filters, rules, notes. */
    resources: () =>
      services.get(IResourceManagerService).getResources(WORKBOOK_ID, UniverInstanceType.UNIVER_SHEET),
  };
}

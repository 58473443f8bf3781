import { useEffect, useRef, useState } from "react";
import { extensionOf } from "../../../shared/fileNames.ts";
import { Spreadsheet } from "../../grid/Spreadsheet.ts";
import { openDocumentLink } from "../../shell/desktopBridge/documentLinks.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { ViewerLoading } from "../viewers/ViewerLoading.tsx";
import { DEFAULT_ROW_HEIGHT_PX } from "./convert/gridSizes.ts";
import { loadSheets } from "./convert/loadSheets.ts";
import { setSpreadsheetLocale } from "./spreadsheetLanguage.ts";

const MIN_VIEW_ROWS = 40;
const MIN_VIEW_COLS = 24;

interface GridSpreadsheetPreviewProps {
  bytes: Uint8Array;
  filePath: string;
  onFailure: (error: unknown) => void;
}

/** A spreadsheet file that is only looked at. */
export function GridSpreadsheetPreview({ bytes, filePath, onFailure }: GridSpreadsheetPreviewProps) {
  const { locale } = useI18n();
  const host = useRef<HTMLDivElement>(null);
  const [isShown, setIsShown] = useState(false);

  useEffect(() => {
    let grid: Spreadsheet | undefined;
    let hasGone = false;
    const show = async (element: HTMLElement) => {
      const { sheets, maxLength = 0, maxCols } = await loadSheets(bytes, extensionOf(filePath));
      if (hasGone) return;
      // The grid takes its texts when it is made.
      setSpreadsheetLocale(locale);
      const shown = new Spreadsheet(element, {
        mode: "read",
        row: { len: Math.max(maxLength, MIN_VIEW_ROWS), height: DEFAULT_ROW_HEIGHT_PX },
        col: { len: Math.max(maxCols, MIN_VIEW_COLS) },
        view: { width: () => element.clientWidth, height: () => element.clientHeight },
      }).loadData(sheets);
      shown.onOpenLink((link) => shown.followHyperlink(link)).on("open-external-link", openDocumentLink);
      grid = shown;
      setIsShown(true);
    };
    if (host.current) show(host.current).catch((error) => !hasGone && onFailure(error));

    let frame = 0;
    const sizes = new ResizeObserver(() => {
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(() => grid?.resize());
    });
    if (host.current) sizes.observe(host.current);
    const themes = new MutationObserver(() => grid?.reRender());
    themes.observe(document.documentElement, { attributeFilter: ["class"] });
    return () => {
      hasGone = true;
      cancelAnimationFrame(frame);
      sizes.disconnect();
      themes.disconnect();
      grid?.destroy();
      setIsShown(false);
    };
  }, [bytes, filePath, locale, onFailure]);

  return (
    <div className="relative size-full">
      <div ref={host} className="tavo-spreadsheet size-full overflow-hidden" />
      {!isShown && <ViewerLoading />}
    </div>
  );
}

import { useEffect, useRef, useState } from "react";
import type { Spreadsheet } from "../../grid/Spreadsheet.ts";
import { t } from "../../grid/texts/locale.ts";
import { useI18n, useTexts } from "../../shell/i18n/language.ts";
import { panelTexts } from "../../shell/i18n/texts/panel.ts";
import type { FileVersion } from "../preview/fileVersion.ts";
import { NoticeLine } from "../preview/NoticeLine.tsx";
import { handleOpenWithDefaultApp } from "../preview/openOutside.ts";
import { ViewerLoading } from "../viewers/ViewerLoading.tsx";
import { FindPanel } from "./FindPanel.tsx";
import { OpenGrid } from "./OpenGrid.ts";

interface GridSpreadsheetPreviewProps {
  filePath: string;
  version: FileVersion;
  /** The content of the file. Not needed if its grid is still there from the last time it was shown. */
  bytes: Uint8Array | undefined;
  onFailure: (error: unknown) => void;
}

/** A spreadsheet file that can be read but not edited here. */
export function GridSpreadsheetPreview({ filePath, version, bytes, onFailure }: GridSpreadsheetPreviewProps) {
  const { locale } = useI18n();
  const { openWithDefaultApp } = useTexts(panelTexts);
  const host = useRef<HTMLDivElement>(null);
  const [open, setOpen] = useState<OpenGrid>();
  const [grid, setGrid] = useState<Spreadsheet>();
  /**
   * How often the user has asked for the search panel since it was closed. Each time, the panel selects the text in its
   * field again.
   */
  const [asked, setAsked] = useState(0);

  useEffect(() => {
    let opened = OpenGrid.left(filePath, version);
    let hasGone = false;
    setOpen(opened);
    if (!opened && bytes) {
      OpenGrid.load(filePath, version, bytes).then(
        (loaded) => {
          if (hasGone) return;
          opened = loaded;
          setOpen(loaded);
        },
        (error) => !hasGone && onFailure(error),
      );
    }
    return () => {
      hasGone = true;
      opened?.leave();
    };
  }, [filePath, version, bytes, onFailure]);

  useEffect(() => {
    if (!open || !host.current) return;
    open.onFind = () => setAsked((times) => times + 1);
    setGrid(open.show(host.current, locale));
  }, [open, locale]);

  useEffect(() => (grid && host.current ? followSurroundings(grid, host.current) : undefined), [grid]);
  useEffect(() => onFindKey(host.current, () => setAsked((times) => times + 1)), []);

  return (
    <div className="flex size-full flex-col">
      {grid && (
        <NoticeLine actionLabel={openWithDefaultApp} onAction={() => handleOpenWithDefaultApp(filePath)}>
          {t("viewer.readonlyBanner")}
        </NoticeLine>
      )}
      {grid && asked > 0 && <FindPanel grid={grid} asked={asked} onClose={() => setAsked(0)} />}
      <div className="relative min-h-0 flex-1">
        <div ref={host} className="size-full" />
        {!grid && <ViewerLoading />}
      </div>
    </div>
  );
}

/** Redraws the grid when the size of its element or the theme of the page changes. */
function followSurroundings(grid: Spreadsheet, host: HTMLElement): () => void {
  let frame = 0;
  const sizes = new ResizeObserver(() => {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(() => grid.resize());
  });
  sizes.observe(host);
  const themes = new MutationObserver(() => grid.reRender());
  themes.observe(document.documentElement, { attributeFilter: ["class"] });
  return () => {
    cancelAnimationFrame(frame);
    sizes.disconnect();
    themes.disconnect();
  };
}

/** Calls `find` on Ctrl+F, unless the focus is in the chat beside the file. */
function onFindKey(element: HTMLElement | null, find: () => void): () => void {
  const onKey = (event: KeyboardEvent) => {
    const { key, ctrlKey, metaKey, altKey, shiftKey } = event;
    if (key.toLowerCase() !== "f" || ctrlKey === metaKey || altKey || shiftKey) return;
    const focused = document.activeElement;
    if (focused !== document.body && !element?.closest("aside")?.contains(focused)) return;
    event.preventDefault();
    find();
  };
  // In the capture phase, because the grid stops the key events of its own text fields.
  window.addEventListener("keydown", onKey, true);
  return () => window.removeEventListener("keydown", onKey, true);
}

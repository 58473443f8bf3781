import { FileSpreadsheet } from "lucide-react";
import { useCallback, useEffect, useState } from "react";
import { extensionOf } from "../../../shared/fileNames.ts";
import { UnreadableWorkbook } from "../../../shared/workbook/OfficePackage.ts";
import { getTexts, useTexts } from "../../shell/i18n/language.ts";
import { panelTexts } from "../../shell/i18n/texts/panel.ts";
import { spreadsheetTexts } from "../../shell/i18n/texts/spreadsheet.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { failureText } from "../../shell/toasts/showFailure.ts";
import { readFileBytes } from "../preview/previewUrl.ts";
import type { DocumentViewerProps } from "../viewers/DocumentViewer.ts";
import { reasonUnreadable } from "../viewers/unreadableOfficeFile.ts";
import { ViewerLoading } from "../viewers/ViewerLoading.tsx";
import { ViewerNotice } from "../viewers/ViewerNotice.tsx";
import { OpenWorkbook } from "./editor/OpenWorkbook.ts";
import { WorkbookEditorPreview } from "./editor/WorkbookEditorPreview.tsx";
import { GridSpreadsheetPreview } from "./GridSpreadsheetPreview.tsx";
import { OpenGrid } from "./OpenGrid.ts";

const log = createLogger("XlsxPreview");

/** A spreadsheet file: an ".xlsx" workbook in the editor, any other format in the grid, which is only for reading. */
export default function XlsxPreview(properties: DocumentViewerProps) {
  const { filePath, version } = properties;
  const { spreadsheetUnavailable } = useTexts(panelTexts);
  const [bytes, setBytes] = useState(() => OpenWorkbook.keptBytes(filePath));
  const [failure, setFailure] = useState<string>();
  // Whether the file is still open from the last time it was shown. Then it need not be read again.
  const [isOpen] = useState(
    () => (OpenWorkbook.unsaved(filePath) ?? OpenGrid.left(filePath, version)) !== undefined,
  );

  const fail = useCallback(
    (error: unknown) => {
      log.error("Failed to render spreadsheet:", error);
      setFailure(reasonOf(error, bytes));
    },
    [bytes],
  );
  useEffect(() => {
    if (isOpen || bytes) return;
    const abort = new AbortController();
    readFileBytes(filePath, { signal: abort.signal }).then(setBytes, (error) => {
      if (abort.signal.aborted) return;
      log.error("Failed to read spreadsheet:", error);
      setFailure(failureText(error));
    });
    return () => abort.abort();
  }, [filePath, isOpen, bytes]);

  if (failure !== undefined) {
    return (
      <ViewerNotice
        icon={FileSpreadsheet}
        filePath={filePath}
        title={spreadsheetUnavailable}
        detail={failure}
      />
    );
  }
  const isWorkbook = extensionOf(filePath) === "xlsx";
  if (!bytes && !isOpen && !isWorkbook) return <ViewerLoading />;
  const Viewer = isWorkbook ? WorkbookEditorPreview : GridSpreadsheetPreview;
  return <Viewer {...properties} bytes={bytes} onFailure={fail} />;
}

function reasonOf(error: unknown, bytes: Uint8Array | undefined): string {
  if (!(error instanceof UnreadableWorkbook)) return failureText(error);
  if (error.reason === "tooLarge") return getTexts(spreadsheetTexts).tooLargeToRead;
  return bytes ? reasonUnreadable(bytes) : failureText(error);
}

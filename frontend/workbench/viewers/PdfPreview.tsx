import { FileText } from "lucide-react";
import { useEffect, useState } from "react";
import { useTexts } from "../../shell/i18n/language.ts";
import { panelTexts } from "../../shell/i18n/texts/panel.ts";
import { failureText } from "../../shell/toasts/showFailure.ts";
import { createDocumentUrl } from "../preview/previewUrl.ts";
import type { DocumentViewerProps } from "./DocumentViewer.ts";
import { ViewerLoading } from "./ViewerLoading.tsx";
import { ViewerNotice } from "./ViewerNotice.tsx";

/** The panel is narrow: as wide a page as it takes, and no list of pages beside it. */
const DISPLAY = "#navpanes=0&view=FitH";

/** The browser's own display, which a sandbox would switch off. */
export default function PdfPreview({ filePath, version }: DocumentViewerProps) {
  const { docxPreviewUnavailable } = useTexts(panelTexts);
  const [url, setUrl] = useState<string>();
  const [failure, setFailure] = useState<string>();
  const [isLoaded, setLoaded] = useState(false);
  useEffect(() => {
    createDocumentUrl(filePath, version).then(setUrl, (error) => setFailure(failureText(error)));
  }, [filePath, version]);
  if (failure) {
    return (
      <ViewerNotice icon={FileText} filePath={filePath} title={docxPreviewUnavailable} detail={failure} />
    );
  }
  return (
    <div className="relative size-full">
      {url && (
        <iframe
          src={url + DISPLAY}
          title={filePath}
          className="size-full border-0"
          onLoad={() => setLoaded(true)}
        />
      )}
      {!isLoaded && <ViewerLoading />}
    </div>
  );
}

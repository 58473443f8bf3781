import { useState } from "react";
import { buildPreviewUrl } from "../preview/previewUrl.ts";
import type { DocumentViewerProps } from "./DocumentViewer.ts";
import { ViewerLoading } from "./ViewerLoading.tsx";

/** The panel is narrow: as wide a page as it takes, and no list of pages beside it. */
const DISPLAY = "#navpanes=0&view=FitH";

/** The browser's own display, which a sandbox would switch off. */
export default function PdfPreview({ filePath, version }: DocumentViewerProps) {
  const [isLoaded, setLoaded] = useState(false);
  return (
    <div className="relative size-full">
      <iframe
        src={buildPreviewUrl(filePath, version) + DISPLAY}
        title={filePath}
        className="size-full border-0"
        onLoad={() => setLoaded(true)}
      />
      {!isLoaded && <ViewerLoading />}
    </div>
  );
}

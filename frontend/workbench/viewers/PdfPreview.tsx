import { useState } from "react";
import { buildPreviewUrl } from "../preview/previewUrl.ts";
import type { DocumentViewerProps } from "./DocumentViewer.ts";
import { ViewerLoading } from "./ViewerLoading.tsx";

/** For the narrow panel: in the browser's PDF viewer, pages fill the width, with no list of pages beside them. */
const DISPLAY = "#navpanes=0&view=FitH";

/** Shows a PDF in the browser's own viewer. The frame must have no `sandbox`, which would switch that viewer off. */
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

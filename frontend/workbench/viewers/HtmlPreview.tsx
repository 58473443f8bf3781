import { useEffect, useState } from "react";
import { baseName } from "../../../shared/fileNames.ts";
import { createHtmlPreviewUrl } from "../../shell/desktopBridge/htmlPreview.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { ViewerLoading } from "./ViewerLoading.tsx";

const log = createLogger("preview");

interface HtmlPreviewProps {
  filePath: string;
  onFailure: () => void;
}

/** A page as a browser shows it, with the files beside it. It can reach neither ours nor the API. */
export function HtmlPreview({ filePath, onFailure }: HtmlPreviewProps) {
  const [url, setUrl] = useState<string>();
  useEffect(() => {
    let isCurrent = true;
    createHtmlPreviewUrl(filePath).then(
      (created) => isCurrent && setUrl(created),
      (error) => {
        log.warn("An HTML page could not be previewed", error);
        if (isCurrent) onFailure();
      },
    );
    return () => {
      isCurrent = false;
    };
  }, [filePath, onFailure]);
  if (!url) return <ViewerLoading />;
  return (
    <iframe
      src={url}
      title={baseName(filePath)}
      sandbox="allow-scripts allow-same-origin"
      // With the focus it would hear what the user types in the chat.
      allow="focus-without-user-activation 'none'"
      className="page-ground size-full"
    />
  );
}

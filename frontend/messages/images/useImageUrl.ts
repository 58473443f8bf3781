import { useEffect, useState } from "react";
import { createLogger } from "../../shell/logging/logger.ts";
import { useChatScope } from "../chatScope.ts";
import { isDataImage, isWebImage, loadImageBlob, shouldProxyRemoteImage } from "./imageSources.ts";

const log = createLogger("messageImages");

interface ShownImage {
  /** The address for the `<img>` element. Empty while the image loads and after a failure. */
  url: string;
  failed: boolean;
  /** The `<img>` element calls this when it cannot load `url`. A web image is then fetched by the host. */
  onError: () => void;
}

const notLoaded = { url: "", failed: false };

/**
 * The page loads web images itself, or has the host fetch them if their server refuses the page. Image files are read
 * by the host, once the image is near the visible part of the page.
 */
export function useImageUrl(source: string, isNear: boolean): ShownImage {
  const { conversationId, workspacePath } = useChatScope();
  const [refusedSource, setRefusedSource] = useState("");
  const [loaded, setLoaded] = useState(notLoaded);
  const isDirect = isDataImage(source) || (isWebImage(source) && !shouldProxyRemoteImage(source));
  const needsBytes = !isDirect || refusedSource === source;

  useEffect(() => {
    if (!needsBytes || !isNear) return;
    let isCurrent = true;
    let url = "";
    loadImageBlob(source, { conversationId, workspacePath }).then(
      (blob) => {
        if (!isCurrent) return;
        url = URL.createObjectURL(blob);
        setLoaded({ url, failed: false });
      },
      (error) => {
        if (!isCurrent) return;
        log.warn("An image could not be loaded", error);
        setLoaded({ url: "", failed: true });
      },
    );
    return () => {
      isCurrent = false;
      URL.revokeObjectURL(url);
      setLoaded(notLoaded);
    };
  }, [source, needsBytes, isNear, conversationId, workspacePath]);

  if (!needsBytes) return { url: source, failed: false, onError: () => setRefusedSource(source) };
  return { ...loaded, onError: () => setLoaded({ url: "", failed: true }) };
}

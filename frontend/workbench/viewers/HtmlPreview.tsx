import { useEffect, useRef, useState } from "react";
import type { PreviewedPageMessage } from "../../../shared/api/files.ts";
import { baseName } from "../../../shared/fileNames.ts";
import { openWebAddress } from "../../messages/drawn/openWebAddress.ts";
import { requestFrontendConfirmation } from "../../shell/confirmation/FrontendConfirmationService.ts";
import { createHtmlPreviewUrl } from "../../shell/desktopBridge/htmlPreview.ts";
import { getTexts, useTexts } from "../../shell/i18n/language.ts";
import { panelTexts } from "../../shell/i18n/texts/panel.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { NoticeLine } from "../preview/NoticeLine.tsx";
import { handleOpenWithDefaultApp } from "../preview/openOutside.ts";
import { ViewerLoading } from "./ViewerLoading.tsx";

const log = createLogger("preview");

const LONGEST_ADDRESS = 2000;
let isAsking = false;

/**
 * Shows the user an address before it opens in his browser. The page can turn any click into one on a link, and the
 * address can carry data out.
 */
async function askAndOpen(address: unknown): Promise<void> {
  if (isAsking || typeof address !== "string" || address.length > LONGEST_ADDRESS || !URL.canParse(address))
    return;
  const { notices, openAddress } = getTexts(panelTexts);
  const { href } = new URL(address);
  isAsking = true;
  const isWanted = await requestFrontendConfirmation({
    title: openAddress,
    message: href,
    confirmText: notices.openInBrowser,
    startsOnCancel: true,
  });
  isAsking = false;
  if (isWanted) openWebAddress(href);
}

interface HtmlPreviewProps {
  filePath: string;
  onFailure: () => void;
}

/**
 * An HTML file as a browser shows it, with the files beside it. Its scripts can reach neither the program's own page
 * nor the API.
 */
export function HtmlPreview({ filePath, onFailure }: HtmlPreviewProps) {
  const { notices } = useTexts(panelTexts);
  const [url, setUrl] = useState<string>();
  const [isIncomplete, setIncomplete] = useState(false);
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
  const frame = useRef<HTMLIFrameElement>(null);
  useEffect(() => {
    const onMessage = (event: MessageEvent<PreviewedPageMessage | null>) => {
      if (event.source !== frame.current?.contentWindow) return;
      if (event.data?.type === "tavo-preview-incomplete") setIncomplete(true);
      if (event.data?.type !== "tavo-preview-link") return;
      const { userActivation } = event as { userActivation?: UserActivation };
      if (userActivation?.isActive) void askAndOpen(event.data.url);
    };
    addEventListener("message", onMessage);
    return () => removeEventListener("message", onMessage);
  }, []);
  if (!url) return <ViewerLoading />;
  return (
    <div className="flex size-full flex-col">
      {isIncomplete && (
        <NoticeLine actionLabel={notices.openInBrowser} onAction={() => handleOpenWithDefaultApp(filePath)}>
          {notices.pageIncomplete}
        </NoticeLine>
      )}
      <iframe
        ref={frame}
        src={url}
        title={baseName(filePath)}
        sandbox="allow-scripts allow-same-origin"
        // If the page could take the focus, it would read what the user types into the chat.
        allow="focus-without-user-activation 'none'"
        className="page-ground min-h-0 w-full flex-1"
      />
    </div>
  );
}

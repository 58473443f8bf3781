import { useEffect, useEffectEvent, useRef } from "react";
import {
  MAIL_FRAME_PATH,
  type MessageFromMailFrame,
  type MessageToMailFrame,
} from "../../../shared/mailFrame.ts";
import { getApiBaseAs } from "../../shell/api/localApi.ts";
import { openDocumentLink } from "../../shell/desktopBridge/documentLinks.ts";

interface MailHtmlFrameProps {
  html: string;
  label: string;
  /** Called when the user presses Escape in the frame. The page itself doesn't get keys pressed there. */
  onEscape: () => void;
  className?: string;
}

/**
 * Shows a mail's HTML as it is, but the mail cannot run scripts, send forms or open other pages. The frame is loaded
 * from another site than the page, so the browser draws it in a process of its own, and a gigantic picture cannot
 * freeze the window.
 */
export function MailHtmlFrame({ html, label, onEscape, className }: MailHtmlFrameProps) {
  const frameRef = useRef<HTMLIFrameElement>(null);
  const pressEscape = useEffectEvent(onEscape);
  useEffect(() => {
    const onMessage = ({ source, data }: MessageEvent<MessageFromMailFrame | null>) => {
      if (source !== frameRef.current?.contentWindow) return;
      if (data?.type === "tavo-mail-link") openDocumentLink(data.url);
      if (data?.type === "tavo-mail-escape") pressEscape();
    };
    addEventListener("message", onMessage);
    return () => removeEventListener("message", onMessage);
  }, []);
  return (
    <iframe
      key={html}
      ref={frameRef}
      title={label}
      sandbox="allow-scripts"
      src={getApiBaseAs("mail") + MAIL_FRAME_PATH}
      onLoad={({ currentTarget }) => {
        const { fontFamily } = getComputedStyle(currentTarget);
        currentTarget.contentWindow?.postMessage({ html, fontFamily } satisfies MessageToMailFrame, "*");
        // The dialog around the frame has the focus, and none of its buttons.
        if (document.activeElement?.contains(currentTarget)) currentTarget.contentWindow?.focus();
      }}
      className={className}
      // Mails are written for a white background, so they keep it in dark mode.
      style={{ background: "#fff", colorScheme: "light" }}
    />
  );
}

import { useEffect, useEffectEvent, useRef } from "react";
import { guardLinks } from "../../shell/desktopBridge/documentLinks.ts";

/** The page's own policy lets a frame reach this computer's servers; a stranger's mail must not. */
const POLICY = "default-src 'none'; img-src https: data:; style-src 'unsafe-inline'";

/** Holds on a computer with a dark theme, and would draw white words on our white paper. */
const DARK_ONLY = /\(\s*prefers-color-scheme\s*:\s*dark\s*\)/gi;

interface MailHtmlFrameProps {
  html: string;
  label: string;
  /** Keys that are pressed in a frame never reach the page. */
  onEscape: () => void;
  className?: string;
}

/** Shows a mail's HTML as it is, where none of it can run, send a form or go elsewhere. */
export function MailHtmlFrame({ html, label, onEscape, className }: MailHtmlFrameProps) {
  const frameRef = useRef<HTMLIFrameElement>(null);
  const pressEscape = useEffectEvent(onEscape);
  useEffect(() => {
    const frame = frameRef.current as HTMLIFrameElement;
    // Not at the load event, which waits for every picture: the links are there long before.
    const watch = setInterval(() => {
      const content = frame.contentDocument;
      if (content?.URL !== "about:srcdoc" || !content.documentElement) return;
      clearInterval(watch);
      // A link, a drawn one too, would put its page in the message's place.
      content.addEventListener("click", (event) => event.preventDefault(), true);
      guardLinks(content);
      content.addEventListener("keydown", ({ key }) => key === "Escape" && pressEscape());
      // Inherited, so whatever the mail says about its own text holds over it.
      content.documentElement.style.cssText ||= `font: 14px/1.6 ${getComputedStyle(frame).fontFamily}; padding: 8px 12px`;
      frame.inert = false;
    }, 10);
    frame.inert = true;
    return () => clearInterval(watch);
  }, []);
  return (
    <iframe
      ref={frameRef}
      title={label}
      sandbox="allow-same-origin"
      {...{ csp: POLICY }}
      referrerPolicy="no-referrer"
      srcDoc={html.replace(DARK_ONLY, "(max-width: 0)")}
      className={className}
      // Mail is written for white paper.
      style={{ background: "#fff", colorScheme: "light" }}
    />
  );
}

import { type CSSProperties, isValidElement, type MouseEvent, type ReactNode, useContext } from "react";
import type { Components } from "react-markdown";
import { percentDecoded } from "../../../shared/percentDecoded.ts";
import { openDocumentLink } from "../../shell/desktopBridge/documentLinks.ts";
import { FeatureView } from "../../shell/features/FeatureView.tsx";
import { contributionsTo } from "../../shell/features/places.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { CollapsibleCodeBlock } from "../code/CollapsibleCodeBlock.tsx";
import { StreamingCodeBlock } from "../code/StreamingCodeBlock.tsx";
import type { FileMention } from "../files/fileMentions.ts";
import { InteractiveImage } from "../images/InteractiveImage.tsx";
import { WithCitations } from "./citations.tsx";
import { namesFile, openerOf } from "./linkOpening.ts";
import { MarkdownScope } from "./MarkdownScope.ts";

// An answer may hold anything, also what a web page told the model to write. So raw HTML stays text, since no plugin
// reads it, and an address becomes an `href` only if it begins like this.
const SAFE_URL_PATTERN = /^(https?:\/\/|mailto:|tel:|#)/i;

const SHORT_TEXT = 16;

/** The elements that need more than a style. All others are drawn as plain HTML elements. */
export const markdownElements: Components = {
  a: ({ href = "", children }) => <MarkdownLink href={href}>{children}</MarkdownLink>,
  p: ({ children }) => (
    <p>
      <WithCitations>{children}</WithCitations>
    </p>
  ),
  li: ({ id, value, className, children }) => (
    <li id={id} value={value} className={className}>
      <WithCitations>{children}</WithCitations>
    </li>
  ),
  code: ({ className, children }) => <MarkdownCode className={className}>{children}</MarkdownCode>,
  pre: ({ children }) => <div className="code-frame">{children}</div>,
  img: ({ src, alt }) => (typeof src === "string" && src ? <MarkdownImage source={src} alt={alt} /> : null),
  table: Table,
  td: Cell,
  input: ({ checked }) => <TaskBox isDone={checked === true} />,
  hr: () => null,
};

export function Table({ children }: { children?: ReactNode }) {
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it
    <div className="table-frame" tabIndex={0}>
      <table>{children}</table>
    </div>
  );
}

/** A table cell. A price or an address stays on one line; only longer text wraps where the table has little room. */
function Cell({ children, style }: { children?: ReactNode; style?: CSSProperties }) {
  return (
    <td style={style} className={isValue(textOfNode(children)) ? "is-value" : undefined}>
      {children}
    </td>
  );
}

function isValue(text: string): boolean {
  // Chinese characters are twice as wide as others.
  const wide = text.match(/[\u2e80-\uffef]/g)?.length ?? 0;
  return text.length + wide <= SHORT_TEXT || (wide === 0 && /^\S{1,48}$/.test(text));
}

function MarkdownImage({ source, alt }: { source: string; alt?: string }) {
  const { variant, pictureAddress } = useContext(MarkdownScope);
  return variant === "foreign" ? (
    alt
  ) : (
    <InteractiveImage
      source={pictureAddress?.(source) ?? source}
      alt={alt}
      className="max-h-105 max-w-full"
    />
  );
}

function TaskBox({ isDone }: { isDone: boolean }) {
  const { taskDone, taskOpen } = useI18n().t.common;
  return <input type="checkbox" disabled checked={isDone} aria-label={isDone ? taskDone : taskOpen} />;
}

function MarkdownLink({ href, children }: { href: string; children: ReactNode }) {
  const { streaming, fileMentions, onDocumentLinkClick, variant } = useContext(MarkdownScope);
  if (variant === "user") return children;
  // Checked first: a web address never means a document inside the program, even if it ends in ".md".
  if (SAFE_URL_PATTERN.test(href)) {
    return href.startsWith("#") ? (
      <a href={href} onClick={scrollToFootnote}>
        {children}
      </a>
    ) : (
      <a
        href={href}
        target="_blank"
        rel="noopener noreferrer"
        onClick={/^mailto:/i.test(href) ? openMailProgram : undefined}
      >
        {children}
      </a>
    );
  }
  const label = textOfNode(children).trim();
  const mention = streaming
    ? undefined
    : (fileMentions?.resolve(label) ?? fileMentions?.resolve(percentDecoded(href.trim())));
  if (mention) return <FileLink mention={mention}>{children}</FileLink>;
  const open = variant === "foreign" ? undefined : openerOf(href, onDocumentLinkClick);
  return open && !namesFile(label, href) ? <InnerLink open={open}>{children}</InnerLink> : <b>{children}</b>;
}

/**
 * Opens a `mailto:` link. Left to the browser, it would open a new window, which the program closes before the browser
 * has found the mail program.
 */
function openMailProgram(event: MouseEvent<HTMLAnchorElement>): void {
  event.preventDefault();
  openDocumentLink(event.currentTarget.href);
}

/** A link to something inside the program. It is no `<button>`, since that would not wrap with the text. */
function InnerLink({ open, children }: { open: () => void; children: ReactNode }) {
  return (
    <a
      role="link"
      tabIndex={0}
      className="cursor-pointer"
      // biome-ignore lint/a11y/useValidAnchor: it navigates, though to nothing that has an address
      onClick={open}
      onKeyDown={({ key }) => key === "Enter" && open()}
    >
      {children}
    </a>
  );
}

/**
 * Scrolls to a footnote of the same answer. Two answers may use the same footnote names, so the browser's own jump
 * could lead into the wrong one.
 */
function scrollToFootnote(event: MouseEvent<HTMLAnchorElement>): void {
  event.preventDefault();
  const id = percentDecoded(event.currentTarget.hash.slice(1));
  event.currentTarget
    .closest(".markdown")
    ?.querySelector(`#${CSS.escape(id)}`)
    ?.scrollIntoView({ block: "center", behavior: "smooth" });
}

function MarkdownCode({ className = "", children }: { className?: string; children: ReactNode }) {
  const { streaming, fileMentions, variant } = useContext(MarkdownScope);
  const language = /language-(\w+)/.exec(className)?.[1];
  const code = textOfNode(children).replace(/\n$/, "");
  if (language || code.includes("\n")) {
    const fence = contributionsTo("fences").find((view) => view.language === language);
    if (fence && variant !== "foreign" && (!streaming || fence.supportsStreamingPreview)) {
      return <FeatureView key={language} load={fence.load} props={{ code, streaming }} />;
    }
    const Block = streaming ? StreamingCodeBlock : CollapsibleCodeBlock;
    return <Block code={code} language={language} />;
  }
  const text = code.trim();
  const mention = streaming || variant === "user" ? undefined : fileMentions?.resolve(text);
  if (mention) {
    return (
      <FileLink mention={mention}>
        <code>{children}</code>
      </FileLink>
    );
  }
  const isColour = /^#([0-9a-f]{3}|[0-9a-f]{6})$/i.test(text);
  return (
    <code>
      {isColour && <span className="colour-swatch" style={{ background: text }} />}
      {children}
    </code>
  );
}

function FileLink({ mention, children }: { mention: FileMention; children: ReactNode }) {
  const { t } = useI18n();
  const open = (event: MouseEvent) => {
    event.stopPropagation();
    mention.open();
  };
  return (
    <button
      type="button"
      className="file-link"
      title={`${t.chatExtras.attachments.preview} · ${mention.path}`}
      onClick={open}
    >
      {children}
    </button>
  );
}

/** The plain text of rendered children. */
function textOfNode(node: ReactNode): string {
  if (typeof node === "string" || typeof node === "number") return String(node);
  if (Array.isArray(node)) return node.map(textOfNode).join("");
  return isValidElement<{ children?: ReactNode }>(node) ? textOfNode(node.props.children) : "";
}

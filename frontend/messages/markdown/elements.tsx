import { isValidElement, type MouseEvent, type ReactNode, useContext } from "react";
import type { Components } from "react-markdown";
import { format, useI18n } from "../../shell/i18n/language.ts";
import { CollapsibleCodeBlock } from "../code/CollapsibleCodeBlock.tsx";
import { StreamingCodeBlock } from "../code/StreamingCodeBlock.tsx";
import type { FileMention } from "../files/fileMentions.ts";
import { InteractiveImage } from "../images/InteractiveImage.tsx";
import { percentDecoded } from "../percentDecoded.ts";
import { MarkdownScope } from "./MarkdownScope.ts";

// An answer may hold anything, also what a web page told the model to write. Raw HTML stays text because no
// plugin reads it, and an address becomes a link only when it begins like this.
const SAFE_URL_PATTERN = /^(https?:\/\/|mailto:|tel:|#)/i;

/** The elements that need more than a style; the others are drawn as HTML's own. */
export const markdownElements: Components = {
  a: ({ href = "", children }) => <MarkdownLink href={href}>{children}</MarkdownLink>,
  code: ({ className, children }) => <MarkdownCode className={className}>{children}</MarkdownCode>,
  pre: ({ children }) => <div className="code-frame">{children}</div>,
  img: ({ src, alt }) =>
    typeof src === "string" && src ? (
      <InteractiveImage source={src} alt={alt} className="max-h-105 max-w-full" />
    ) : null,
  table: ({ children }) => (
    <div className="table-frame overlay-scroll">
      <table>{children}</table>
    </div>
  ),
  hr: () => null,
};

function MarkdownLink({ href, children }: { href: string; children: ReactNode }) {
  const { streaming, fileMentions } = useContext(MarkdownScope);
  if (SAFE_URL_PATTERN.test(href)) {
    return href.startsWith("#") ? (
      <a href={href} onClick={scrollToFootnote}>
        {children}
      </a>
    ) : (
      <a href={href} target="_blank" rel="noopener noreferrer">
        {children}
      </a>
    );
  }
  const mention = streaming
    ? undefined
    : (fileMentions?.resolve(textOfNode(children).trim()) ??
      fileMentions?.resolve(percentDecoded(href.trim())));
  return mention ? <FileLink mention={mention}>{children}</FileLink> : <b>{children}</b>;
}

/** Two answers may have the same footnote names, so the page's own jump could lead into the wrong one. */
function scrollToFootnote(event: MouseEvent<HTMLAnchorElement>): void {
  event.preventDefault();
  const id = percentDecoded(event.currentTarget.hash.slice(1));
  event.currentTarget
    .closest(".markdown")
    ?.querySelector(`#${CSS.escape(id)}`)
    ?.scrollIntoView({ block: "center", behavior: "smooth" });
}

function MarkdownCode({ className = "", children }: { className?: string; children: ReactNode }) {
  const { streaming, fileMentions } = useContext(MarkdownScope);
  const language = /language-(\w+)/.exec(className)?.[1];
  const code = textOfNode(children).replace(/\n$/, "");
  if (language || code.includes("\n")) {
    const Block = streaming ? StreamingCodeBlock : CollapsibleCodeBlock;
    return <Block code={code} language={language} />;
  }
  const text = code.trim();
  const mention = streaming ? undefined : fileMentions?.resolve(text);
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
      title={format(t.chatExtras.attachments.revealInFolder, { path: mention.path })}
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

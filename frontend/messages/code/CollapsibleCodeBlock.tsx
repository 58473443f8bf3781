import { Check, ChevronDown, ChevronUp, Copy, Download } from "lucide-react";
import { useState } from "react";
import { useI18n } from "../../shell/i18n/language.ts";
import { useCopy } from "../../shell/ui/useCopy.ts";
import { useChatScope } from "../chatScope.ts";
import { HighlightedCode } from "./HighlightedCode.tsx";
import { saveCode } from "./saveCode.ts";

const COLLAPSE_THRESHOLD = 15;
/** How many lines of a collapsed block are drawn: they fill it. The others are coloured only when it is opened. */
const COLLAPSED_LINES = 20;

interface CodeBlockProps {
  code: string;
  /** The word after the opening "```" of the block, such as "python". */
  language: string | undefined;
}

export function CollapsibleCodeBlock({ code, language }: CodeBlockProps) {
  const { t, format } = useI18n();
  const { conversationId } = useChatScope();
  const { copied, copy } = useCopy();
  const lines = code.split("\n");
  const isCollapsible = lines.length > COLLAPSE_THRESHOLD;
  const [isOpen, setIsOpen] = useState(false);
  const isCollapsed = isCollapsible && !isOpen;
  return (
    <div className="code-block">
      <div
        className={isCollapsed ? "code-collapsed" : "code-open overlay-scroll"}
        tabIndex={isCollapsed ? undefined : 0}
      >
        <HighlightedCode
          code={isCollapsed ? lines.slice(0, COLLAPSED_LINES).join("\n") : code}
          language={language}
        />
        {isCollapsed && (
          <div className="code-fade">
            <button
              type="button"
              aria-expanded={false}
              className="code-button"
              onClick={() => setIsOpen(true)}
            >
              <ChevronDown size={14} />
              {format(t.chat.codeBlockExpand, { lines: lines.length })}
            </button>
          </div>
        )}
      </div>
      <div className="code-toolbar">
        {language && <span>{language}</span>}
        {isCollapsible && isOpen && (
          <button type="button" aria-expanded className="code-button" onClick={() => setIsOpen(false)}>
            <ChevronUp size={14} />
            {t.chat.codeBlockCollapse}
          </button>
        )}
        <span className="flex-1" />
        <button
          type="button"
          className="code-button"
          title={copied ? "✓" : t.chat.copy}
          aria-label={t.chat.copy}
          onClick={() => copy(code)}
        >
          {copied ? <Check size={14} className="text-success" /> : <Copy size={14} />}
        </button>
        <button
          type="button"
          className="code-button"
          title={t.chat.codeBlockSaveAs}
          aria-label={t.chat.codeBlockSaveAs}
          onClick={() => void saveCode(code, language, conversationId)}
        >
          <Download size={14} />
        </button>
      </div>
    </div>
  );
}

import { Bold, Code, Italic, Link, Underline } from "lucide-react";
import { useLayoutEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { sanitizeSignatureHtml } from "../../../shared/mailSignature.ts";
import { classNames } from "../../shell/classNames.ts";
import { useI18n, useTexts } from "../../shell/i18n/language.ts";
import { mailTexts } from "../../shell/i18n/texts/mail.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { Dialog } from "../../shell/ui/Dialog.tsx";
import { Labelled } from "../../shell/ui/FieldLabel.tsx";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import { Input } from "../../shell/ui/Input.tsx";
import { showSignature } from "./showSignature.ts";

/** Styles for the links and lists in a signature, because the page's own styles make them look like plain text. */
export const SIGNATURE_LOOK =
  "select-text break-words text-body [&_a[href]]:text-accent [&_a[href]]:underline [&_ol]:list-decimal [&_ol]:pl-5 [&_ul]:list-disc [&_ul]:pl-5";

const AREA = "block min-h-28 w-full px-3 py-2 outline-none";

const FORMATS = [
  ["bold", Bold],
  ["italic", Italic],
  ["underline", Underline],
] as const;

export function MailSignatureEditor({
  value,
  onChange,
}: {
  value: string;
  onChange: (html: string) => void;
}) {
  const texts = useTexts(mailTexts).signature;
  const areaRef = useRef<HTMLDivElement>(null);
  const isComposing = useRef(false);
  const [showsHtml, setShowsHtml] = useState(false);
  /** The text that was selected before the dialog for the link's address took the focus. */
  const [linkRange, setLinkRange] = useState<Range>();

  useLayoutEffect(() => {
    if (!showsHtml && areaRef.current) showSignature(areaRef.current, sanitizeSignatureHtml(value));
  }, [value, showsHtml]);

  const readInput = () => {
    const area = areaRef.current;
    // While the user composes a word with an input method, replacing the text would destroy that word.
    if (!area || isComposing.current) return;
    // When all text has been deleted, the browser leaves a line break behind.
    const html = area.innerHTML === "<br>" ? "" : sanitizeSignatureHtml(area.innerHTML);
    showSignature(area, html);
    onChange(html);
  };

  const selectedRange = (): Range => {
    areaRef.current?.focus();
    return (getSelection() as Selection).getRangeAt(0).cloneRange();
  };

  const apply = (command: string, range: Range, argument?: string) => {
    areaRef.current?.focus();
    getSelection()?.setBaseAndExtent(
      range.startContainer,
      range.startOffset,
      range.endContainer,
      range.endOffset,
    );
    document.execCommand(command, false, argument);
  };

  return (
    <div className="rounded-card border border-border-strong bg-card focus-within:border-accent">
      {/* biome-ignore lint/a11y/noStaticElementInteractions: a press must leave the selection in the text */}
      <div
        className="flex items-center gap-0.5 border-border border-b p-1"
        onMouseDown={(event) => event.preventDefault()}
      >
        {FORMATS.map(([command, Icon]) => (
          <IconButton
            key={command}
            label={texts[command]}
            size="icon-xs"
            disabled={showsHtml}
            onClick={() => {
              areaRef.current?.focus();
              document.execCommand(command);
            }}
          >
            <Icon size={14} />
          </IconButton>
        ))}
        <IconButton
          label={texts.insertLink}
          size="icon-xs"
          disabled={showsHtml}
          onClick={() => setLinkRange(selectedRange())}
        >
          <Link size={14} />
        </IconButton>
        <Button
          variant="ghost"
          size="sm"
          aria-pressed={showsHtml}
          className={classNames("ml-auto", showsHtml && "bg-accent-soft text-accent")}
          onClick={() => setShowsHtml(!showsHtml)}
        >
          <Code size={14} />
          HTML
        </Button>
      </div>
      {showsHtml ? (
        <textarea
          aria-label={texts.contentLabel}
          spellCheck={false}
          placeholder={texts.htmlPlaceholder}
          className={classNames(
            AREA,
            "field-sizing-content resize-none font-mono text-list placeholder:text-muted",
          )}
          value={value}
          onChange={({ target }) => onChange(target.value)}
        />
      ) : (
        // biome-ignore lint/a11y/useSemanticElements: a text area cannot show formatting
        <div
          ref={areaRef}
          role="textbox"
          tabIndex={0}
          aria-multiline
          aria-label={texts.contentLabel}
          contentEditable
          data-placeholder={texts.visualPlaceholder}
          className={classNames(
            AREA,
            SIGNATURE_LOOK,
            "empty:before:text-muted empty:before:content-[attr(data-placeholder)]",
          )}
          onInput={readInput}
          onCompositionStart={() => {
            isComposing.current = true;
          }}
          onCompositionEnd={() => {
            isComposing.current = false;
            readInput();
          }}
        />
      )}
      {linkRange && (
        <LinkPrompt
          onAnswer={(address) => {
            // Closes the dialog right now, because the editor cannot get the focus while it is open.
            flushSync(() => setLinkRange(undefined));
            if (address) apply("createLink", linkRange, address);
          }}
        />
      )}
    </div>
  );
}

const LINK_START = "https://";

function LinkPrompt({ onAnswer }: { onAnswer: (address: string) => void }) {
  const { t } = useI18n();
  const texts = useTexts(mailTexts).signature;
  const [address, setAddress] = useState(LINK_START);
  const cancel = () => onAnswer("");
  const confirm = () => onAnswer(address.trim() === LINK_START ? "" : address.trim());
  const footer = (
    <>
      <Button variant="ghost" onClick={cancel}>
        {t.common.cancel}
      </Button>
      <Button onClick={confirm}>{t.common.confirm}</Button>
    </>
  );
  return (
    <Dialog open onClose={cancel} title={texts.insertLink} footer={footer} className="w-95">
      <Labelled label={texts.linkPrompt}>
        <Input
          autoFocus
          spellCheck={false}
          value={address}
          onChange={({ target }) => setAddress(target.value)}
          onKeyDown={(event) => {
            if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
            // Closing the dialog gives the focus to the signature, where this Enter would then begin a new line.
            event.preventDefault();
            confirm();
          }}
        />
      </Labelled>
    </Dialog>
  );
}

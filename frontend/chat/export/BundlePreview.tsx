import { Wrench } from "lucide-react";
import type { ChatMessage, ChatToolCall } from "../../../shared/conversation.ts";
import { MarkdownRenderer } from "../../messages/markdown/MarkdownRenderer.tsx";
import { format, useTexts } from "../../shell/i18n/language.ts";
import { shareTexts } from "../../shell/i18n/texts/share.ts";

const MAX_MESSAGES = 50;
const MAX_TEXT = 1500;
const MAX_RESULT = 240;

const cut = (text: string, length: number) => (text.length > length ? `${text.slice(0, length)}…` : text);

/** The first messages of a conversation, as others will see them. */
export function BundlePreview({ messages }: { messages: readonly ChatMessage[] }) {
  const texts = useTexts(shareTexts);
  const count = messages.length - MAX_MESSAGES;
  return (
    <section
      aria-label={texts.previewTitle}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it
      tabIndex={0}
      className="overlay-scroll h-full space-y-4 rounded-card bg-sunken px-4 py-3"
    >
      <h3 className="text-muted text-note">{texts.previewTitle}</h3>
      {messages.length === 0 && (
        <p className="pt-40 text-center text-list text-muted">{texts.previewEmpty}</p>
      )}
      {messages.slice(0, MAX_MESSAGES).map((message) => (
        <SharePreviewMessage key={message.id} message={message} />
      ))}
      {count > 0 && (
        <p className="text-center text-muted text-note">{format(texts.previewMore, { count })}</p>
      )}
    </section>
  );
}

function SharePreviewMessage({ message }: { message: ChatMessage }) {
  const { text, ...counts } = flattenContent(message.content);
  const shown = cut(text, MAX_TEXT);
  if (message.role === "user") {
    return (
      <div className="user-column ml-auto">
        <AttachmentSummary {...counts} />
        {shown && (
          <div className="user-bubble">
            <MarkdownRenderer content={shown} variant="user" />
          </div>
        )}
      </div>
    );
  }
  return (
    <div className="flex items-start gap-2.5">
      <img src="/icon.svg" alt="" className="size-6 shrink-0" />
      <div className="min-w-0 flex-1 space-y-2">
        {message.role === "assistant" &&
          message.toolCalls?.map((call) => <ToolCallPreviewCard key={call.id} call={call} />)}
        {shown && <MarkdownRenderer content={shown} />}
        <AttachmentSummary {...counts} />
      </div>
    </div>
  );
}

function flattenContent(content: ChatMessage["content"]): { text: string; images: number; others: number } {
  if (typeof content === "string") return { text: content, images: 0, others: 0 };
  const texts = content.flatMap((block) => (block.type === "text" ? block.text : []));
  const images = content.filter(({ type }) => type === "image").length;
  return { text: texts.join("\n"), images, others: content.length - texts.length - images };
}

function AttachmentSummary({ images, others }: { images: number; others: number }) {
  if (images + others === 0) return null;
  return (
    <p className="flex gap-3 text-muted text-note">
      {images > 0 && <span>🖼️ × {images}</span>}
      {others > 0 && <span>📄 × {others}</span>}
    </p>
  );
}

function ToolCallPreviewCard({ call: { name, result } }: { call: ChatToolCall }) {
  const { calledTool } = useTexts(shareTexts);
  return (
    <div className="rounded-row border border-border bg-card px-2.5 py-1.5 text-note text-secondary">
      <p className="flex items-center gap-1.5">
        <Wrench size={13} className="shrink-0 text-muted" />
        {calledTool}
        <code className="truncate font-mono">{name}</code>
      </p>
      {typeof result === "string" && result && (
        <p className="mt-1 break-all text-muted">{cut(result, MAX_RESULT)}</p>
      )}
    </div>
  );
}

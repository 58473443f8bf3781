import { memo, useDeferredValue, useEffect, useMemo, useState } from "react";
import { classNames } from "../../shell/classNames.ts";
import type { MarkdownDocument } from "./MarkdownDocument.tsx";
import { MarkdownScope } from "./MarkdownScope.ts";
import { useCoalescedVisualValue } from "./useCoalescedVisualValue.ts";

const STREAMING_MARKDOWN_INTERVAL_MS = 48;

let LoadedDocument: typeof MarkdownDocument | undefined;

async function loadMarkdown(): Promise<void> {
  ({ MarkdownDocument: LoadedDocument } = await import("./MarkdownDocument.tsx"));
}

/** Loads the Markdown parser while the page is idle: it is large, and the program can start without it. */
export function preloadMarkdown(): () => void {
  const request = requestIdleCallback(() => void loadMarkdown());
  return () => cancelIdleCallback(request);
}

interface MarkdownRendererProps extends Partial<MarkdownScope> {
  content: string;
}

export const MarkdownRenderer = memo(function MarkdownRenderer({
  content,
  streaming = false,
  variant,
  fileMentions,
  searchResults,
  onCitationClick,
  pictureAddress,
  onDocumentLinkClick,
}: MarkdownRendererProps) {
  const text = useCoalescedVisualValue(content, streaming, STREAMING_MARKDOWN_INTERVAL_MS);
  // When a long answer ends, all its code and links are drawn again at once. Deferred, this does not hold the page up.
  const isWritten = useDeferredValue(!streaming);
  const scope = useMemo(
    () => ({
      streaming: !isWritten,
      variant,
      fileMentions,
      searchResults,
      onCitationClick,
      pictureAddress,
      onDocumentLinkClick,
    }),
    [isWritten, variant, fileMentions, searchResults, onCitationClick, pictureAddress, onDocumentLinkClick],
  );
  const [, setIsLoaded] = useState(false);
  useEffect(() => {
    if (!LoadedDocument) void loadMarkdown().then(() => setIsLoaded(true));
  }, []);

  return (
    <div className={classNames("markdown", streaming && "is-streaming", variant === "user" && "is-users")}>
      {LoadedDocument ? (
        <MarkdownScope value={scope}>
          <LoadedDocument content={text} streaming={streaming} />
        </MarkdownScope>
      ) : (
        <p className="whitespace-pre-wrap">{text}</p>
      )}
    </div>
  );
});

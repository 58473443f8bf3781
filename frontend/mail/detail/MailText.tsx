import type { MouseEvent } from "react";
import { openDocumentLink } from "../../shell/desktopBridge/documentLinks.ts";

/** Ends before punctuation that belongs to the sentence, and where Chinese goes on without a space. */
const ADDRESS =
  /(https?:\/\/[^\s<>"\u3000-\u9fff\uff00-\uffef]*[^\s<>"'.,;:!?)\]\u3000-\u9fff\uff00-\uffef])/i;

/** A mail without HTML: as it was typed, and its web addresses can be followed. */
export function MailText({ text }: { text: string }) {
  const follow = (event: MouseEvent<HTMLAnchorElement>) => {
    event.preventDefault();
    openDocumentLink(event.currentTarget.href);
  };
  return text.split(ADDRESS).map((piece, index) =>
    index % 2 === 0 ? (
      piece
    ) : (
      // biome-ignore lint/suspicious/noArrayIndexKey: an address can repeat, and the text never changes
      <a key={index} href={piece} className="text-accent underline" onClick={follow}>
        {piece}
      </a>
    ),
  );
}

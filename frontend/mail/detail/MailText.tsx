import type { MouseEvent } from "react";
import { openDocumentLink } from "../../shell/desktopBridge/documentLinks.ts";
import { columnsApart } from "../../shell/ui/columnsApart.tsx";

/** Web addresses. They end before punctuation that belongs to the sentence, and before Chinese text without a space. */
const ADDRESS =
  /(https?:\/\/[^\s<>"\u3000-\u9fff\uff00-\uffef]*[^\s<>"'.,;:!?)\]\u3000-\u9fff\uff00-\uffef])/i;

/** Shows a mail without HTML as it was typed, with its web addresses as links. */
export function MailText({ text }: { text: string }) {
  const follow = (event: MouseEvent<HTMLAnchorElement>) => {
    event.preventDefault();
    openDocumentLink(event.currentTarget.href);
  };
  return text.split(ADDRESS).map((piece, index) =>
    index % 2 === 0 ? (
      columnsApart(piece)
    ) : (
      // biome-ignore lint/suspicious/noArrayIndexKey: an address can repeat, and the text never changes
      <a key={index} href={piece} className="text-accent underline" onClick={follow}>
        {piece}
      </a>
    ),
  );
}

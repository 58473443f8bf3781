import type { ReactNode } from "react";

/**
 * The text with some room before each tab. A tab can be drawn narrower than a blank: "500" and "4.20" in two columns of
 * a mail would read as 5004.20. The room is only drawn, so a copied table has the text as it was sent.
 */
export function columnsApart(text: string): ReactNode {
  return text.split(/(\t)/).map((piece, index) =>
    index % 2 === 0 ? (
      piece
    ) : (
      // biome-ignore lint/suspicious/noArrayIndexKey: tabs have no id, and hold no state
      <span key={index} className="ps-1">
        {piece}
      </span>
    ),
  );
}

import { useMemo } from "react";
import { fittedHead, splitMiddleEllipsis } from "./middleEllipsis.ts";

interface MiddleEllipsisTextProps {
  text: string;
  /** How many characters at the end of the text always stay. An extension stays whole in any case. */
  tailLength?: number;
  availableWidth?: number;
  font?: string;
}

/** One line of text that loses its middle when it is too long. Screen readers need the whole text beside it. */
export function MiddleEllipsisText({ text, tailLength = 8, availableWidth, font }: MiddleEllipsisTextProps) {
  const { head, tail } = splitMiddleEllipsis(text, tailLength);
  const drawnHead = useMemo(
    () => (tail && availableWidth && font ? fittedHead(head, tail, availableWidth, font) : head),
    [head, tail, availableWidth, font],
  );
  return (
    <span aria-hidden className="flex min-w-0 whitespace-pre" style={{ maxWidth: availableWidth }}>
      {/* The class "truncate" would remove a space that stands before the tail. */}
      <span className="overflow-hidden text-ellipsis">{drawnHead}</span>
      <span className="shrink-0">{tail}</span>
    </span>
  );
}

import { useMemo } from "react";
import { fittedHead, splitMiddleEllipsis } from "./middleEllipsis.ts";

interface MiddleEllipsisTextProps {
  text: string;
  /** What always stays of the end; never less than the extension. */
  tailLength?: number;
  availableWidth?: number;
  font?: string;
}

/** One line that loses its middle when it is too long. Assistive technology needs the whole text beside it. */
export function MiddleEllipsisText({ text, tailLength = 8, availableWidth, font }: MiddleEllipsisTextProps) {
  const { head, tail } = splitMiddleEllipsis(text, tailLength);
  const drawnHead = useMemo(
    () => (tail && availableWidth && font ? fittedHead(head, tail, availableWidth, font) : head),
    [head, tail, availableWidth, font],
  );
  return (
    <span aria-hidden className="flex min-w-0 whitespace-pre" style={{ maxWidth: availableWidth }}>
      {/* Not "truncate": that would take the space before the tail away. */}
      <span className="overflow-hidden text-ellipsis">{drawnHead}</span>
      <span className="shrink-0">{tail}</span>
    </span>
  );
}

/** A one-line window onto the end of a growing text. A new paragraph glides in. */
export function StreamingMarquee({ text }: { text: string }) {
  const paragraphs = text.split(/\n{2,}/).filter((paragraph) => paragraph.trim());
  const line = paragraphs
    .at(-1)
    ?.split("\n")
    .findLast((piece) => piece.trim());
  return (
    <span className="marquee">
      <span key={paragraphs.length} className="marquee-line">
        {line}
      </span>
    </span>
  );
}

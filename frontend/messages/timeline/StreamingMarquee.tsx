/** Shows the last line of a text that is being written. Each new paragraph slides in. */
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

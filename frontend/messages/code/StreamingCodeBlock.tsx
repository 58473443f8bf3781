interface CodeBlockProps {
  code: string;
  /** The word after the opening "```" of the block, such as "python". */
  language: string | undefined;
}

/** Code that is still being written: without colours, so that it is cheap to draw again, and always at its end. */
export function StreamingCodeBlock({ code, language }: CodeBlockProps) {
  return (
    <div className="code-block">
      <div className="code-streaming overlay-scroll">
        <pre className="code-text">{code}</pre>
      </div>
      {language && <div className="code-toolbar">{language}</div>}
    </div>
  );
}

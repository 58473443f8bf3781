import { memo, useContext, useMemo, useRef } from "react";
import Markdown, { type Components, type Options } from "react-markdown";
import remarkBreaks from "remark-breaks";
import remarkCjkFriendly from "remark-cjk-friendly";
import remarkGfm from "remark-gfm";
import { alignItems } from "../../../shared/alignItems.ts";
import { withMarks } from "../../../shared/markdownMarks.ts";
import { asWritten, drawLineBreaks } from "./asWritten.ts";
import { endAddresses } from "./cjkAddresses.ts";
import { cutList } from "./cutList.ts";
import { type CutMarkdown, cutMarkdown, cutTable, isTooIntricate, joinReferences } from "./cutMarkdown.ts";
import { markdownElements, Table } from "./elements.tsx";
import { MarkdownScope } from "./MarkdownScope.ts";

/** For the user's own messages. There a tag such as `<br>` stays as it is: the user writes about the tag. */
const usersPlugins: Options["remarkPlugins"] = [
  // A single tilde does not strike text out: in Chinese it stands for a range, as in "10~20 元，5~6 天".
  [remarkGfm, { singleTilde: false }],
  remarkBreaks,
  remarkCjkFriendly,
  asWritten,
];
const answersPlugins = [...usersPlugins, drawLineBreaks];

/**
 * Replaces the parser's own filter, which would remove addresses such as "C:/offer.pdf". `MarkdownLink` decides which
 * addresses become links.
 */
const keepAddress = (address: string) => address;

interface ParsedProps {
  text: string;
  components: Components;
  rehypePlugins?: Options["rehypePlugins"];
}

const Parsed = memo(function Parsed({ text, ...options }: ParsedProps) {
  const remarkPlugins = useContext(MarkdownScope).variant === "user" ? usersPlugins : answersPlugins;
  return (
    <Markdown remarkPlugins={remarkPlugins} urlTransform={keepAddress} {...options}>
      {endAddresses(withMarks(text))}
    </Markdown>
  );
});

const firstRows: Components = { ...markdownElements, table: ({ children }) => children };
const furtherRows: Components = { ...firstRows, thead: () => null };

interface DrawnNode {
  tagName?: string;
  children?: DrawnNode[];
}

/** Removes the list element around the items: the pieces of a long list are parsed separately and share one. */
function itemsAlone() {
  return (root: DrawnNode) => {
    root.children = root.children?.flatMap((node) =>
      node.tagName === "ol" || node.tagName === "ul" ? (node.children ?? []) : node,
    );
  };
}

const rehypePluginsOfItems = [itemsAlone];

const MarkdownBlock = memo(function MarkdownBlock({ text }: { text: string }) {
  if (isTooIntricate(text)) return <p className="whitespace-pre-wrap">{text}</p>;
  const list = cutList(text);
  if (list) {
    const items = list.pieces.map((piece, place) => (
      <Parsed
        // biome-ignore lint/suspicious/noArrayIndexKey: a piece is what stands at its place
        key={place}
        text={piece}
        components={markdownElements}
        rehypePlugins={rehypePluginsOfItems}
      />
    ));
    const className = list.hasTasks ? "contains-task-list" : undefined;
    return list.isOrdered ? <ol className={className}>{items}</ol> : <ul className={className}>{items}</ul>;
  }
  const pieces = cutTable(text);
  if (!pieces) return <Parsed text={text} components={markdownElements} />;
  return (
    <Table>
      {pieces.map((piece, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a piece is what stands at its place
        <Parsed key={place} text={piece} components={place === 0 ? firstRows : furtherRows} />
      ))}
    </Table>
  );
});

interface MarkdownDocumentProps {
  content: string;
  streaming: boolean;
}

/** Draws each block separately, so that only the last blocks of a growing text are parsed again. */
export function MarkdownDocument({ content, streaming }: MarkdownDocumentProps) {
  const latest = useRef<CutMarkdown>(undefined);
  const blocks = useMemo(() => {
    const text = alignItems(content.replaceAll("\r\n", "\n"));
    latest.current = cutMarkdown(text, latest.current);
    const { blocks } = latest.current;
    return streaming || blocks.some(isTooIntricate) ? blocks : joinReferences(blocks);
  }, [content, streaming]);
  // The empty line behind a block comes after it, and shall not have it parsed again.
  // biome-ignore lint/suspicious/noArrayIndexKey: a block is what stands at its place
  return blocks.map((text, place) => <MarkdownBlock key={place} text={text.replace(/\n+$/, "")} />);
}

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

/** In what users write, a tag is what they write about. */
const usersPlugins: Options["remarkPlugins"] = [
  // A single tilde is a range in Chinese texts: "10~20 元，5~6 天".
  [remarkGfm, { singleTilde: false }],
  remarkBreaks,
  remarkCjkFriendly,
  asWritten,
];
const answersPlugins = [...usersPlugins, drawLineBreaks];

/** Paths and file addresses must reach the link rules as they are; these decide what becomes a link. */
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

/** Leaves the items of a list without the list around them. */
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

/** Draws each block by itself, so that a growing text costs no more than its last blocks. */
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

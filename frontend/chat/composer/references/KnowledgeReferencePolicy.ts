import { citationBlock } from "../../../../shared/citations.ts";
import { percentDecoded } from "../../../../shared/percentDecoded.ts";
import { takeOut } from "../../../../shared/takeOut.ts";
import type { ComposerKnowledgeReference } from "../../../conversations/chat/pendingInput.ts";

type Kind = ComposerKnowledgeReference["kind"];
type KnowledgeKey = `${Kind}:${string}`;

const TOKEN_PATTERN = /#知识库(目录)?\(([^)]+)\)/g;

// These texts are written for the model, so they do not follow the language of the screens.
const FOLDER_FALLBACK = "请先浏览引用的知识库目录，选择与问题相关的页面读取，再结合这些内容回答我的问题。";
const PAGE_FALLBACK = "请先读取并概括引用的知识页面，再结合其中内容回答我的问题。";

/** Writes and finds the tokens that stand for knowledge pages and folders in a message's text. */
class KnowledgeReferencePolicy {
  key(kind: Kind, path: string): KnowledgeKey {
    return `${kind}:${path}`;
  }

  token(path: string, kind: Kind = "document"): string {
    return `#知识库${kind === "directory" ? "目录" : ""}(${this.encodedPath(path)})`;
  }

  /**
   * The path as it stands in a token: without brackets, blanks and line breaks, since a token ends at its first closing
   * bracket.
   */
  encodedPath(path: string): string {
    return encodeURIComponent(path).replaceAll("(", "%28").replaceAll(")", "%29");
  }

  referencedKeys(text: string): Set<KnowledgeKey> {
    return new Set(
      [...text.matchAll(TOKEN_PATTERN)].map(([, folder, path = ""]) =>
        this.key(folder ? "directory" : "document", percentDecoded(path)),
      ),
    );
  }

  stripTokens(text: string): string {
    return takeOut(text, text.matchAll(TOKEN_PATTERN));
  }

  /**
   * Puts the titles and paths of the cited pages in front of the message. An empty message becomes a request to read
   * them.
   */
  prependPrompt(references: readonly ComposerKnowledgeReference[], body: string): string {
    if (references.length === 0) return body;
    const citesFolder = references.some(({ kind }) => kind === "directory");
    return [...references.map(citation), body || (citesFolder ? FOLDER_FALLBACK : PAGE_FALLBACK)].join(
      "\n\n",
    );
  }
}

export const knowledgeReferencePolicy = new KnowledgeReferencePolicy();

function citation({ kind, title, path, rootPath }: ComposerKnowledgeReference): string {
  const isFolder = kind === "directory";
  return citationBlock([
    isFolder ? "【引用知识库目录】" : "【引用知识库文档】",
    `标题：${title}`,
    `${isFolder ? "目录路径" : "知识页面"}：${path}`,
    `知识库根目录：${rootPath}`,
  ]);
}

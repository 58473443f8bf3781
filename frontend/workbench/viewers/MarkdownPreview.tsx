import { useMemo } from "react";
import { percentDecoded } from "../../../shared/percentDecoded.ts";
import { ChatScopeContext } from "../../messages/chatScope.ts";
import { MarkdownRenderer } from "../../messages/markdown/MarkdownRenderer.tsx";
import { joinPath, parentDirectoryOf, parsePath } from "../../shell/desktopBridge/fsPaths.ts";
import type { FileVersion } from "../preview/fileVersion.ts";
import { usePreviewStore } from "../preview/previewStore.ts";

interface MarkdownPreviewProps {
  filePath: string;
  content: string;
  version: FileVersion;
}

const PICTURE = /!\[/;

/** A Markdown document, with the pictures and documents that it names by their place beside it. */
export function MarkdownPreview({ filePath, content, version }: MarkdownPreviewProps) {
  const folder = parentDirectoryOf(filePath);
  const scope = useMemo(() => ({ workspacePath: folder, outputsRev: 0 }), [folder]);
  const openDocument = (target: string) =>
    usePreviewStore.getState().openPreview(resolvePath(folder, percentDecoded(target.replace(/#.*$/, ""))));
  return (
    <div className="size-full overflow-y-auto">
      <div className="mx-auto max-w-[792px] px-4 pt-4 pb-8">
        <ChatScopeContext value={scope}>
          <MarkdownRenderer
            // A picture that was drawn anew with the document still has its name.
            key={PICTURE.test(content) ? version.mtime : undefined}
            content={content}
            onDocumentLinkClick={openDocument}
          />
        </ChatScopeContext>
      </div>
    </div>
  );
}

function resolvePath(folder: string, target: string): string {
  const parsed = parsePath(target);
  if (parsed.root) return target;
  const start = parsePath(folder);
  const segments = [...start.segments];
  for (const name of parsed.segments) {
    if (name === "..") segments.pop();
    else if (name !== ".") segments.push(name);
  }
  return joinPath(start, segments);
}

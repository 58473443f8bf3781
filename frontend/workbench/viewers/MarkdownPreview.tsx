import { useMemo } from "react";
import { MarkdownRenderer } from "../../messages/markdown/MarkdownRenderer.tsx";
import { classNames } from "../../shell/classNames.ts";
import type { FileVersion } from "../preview/fileVersion.ts";
import { usePreviewStore } from "../preview/previewStore.ts";
import { buildPreviewUrl } from "../preview/previewUrl.ts";
import { placeBeside } from "./placeBeside.ts";

/** The head of a skill or a note: names and values between two lines of "---". */
const HEAD = /^---[ \t]*\r?\n(?=[^\s:：]+[ \t]*[:：])(.*?)\r?\n---[ \t]*(?=\r?\n|$)/s;

interface MarkdownPreviewProps {
  filePath: string;
  workspaceRoot: string | null;
  content: string;
  version: FileVersion;
  /** Leaves room for a notice that lies over the beginning of the text. */
  paddedForBanner: boolean;
}

/** A Markdown document. Pictures and other documents that it names by a relative path are found beside it. */
export function MarkdownPreview({
  filePath,
  workspaceRoot,
  content,
  version,
  paddedForBanner,
}: MarkdownPreviewProps) {
  const links = useMemo(
    () => ({
      pictureAddress(source: string) {
        const picture = placeBeside(filePath, workspaceRoot, source);
        // The address contains the document's version. A picture that was changed together with the document has kept
        // its name, and would otherwise not be loaded again.
        return picture && buildPreviewUrl(picture, version);
      },
      onDocumentLinkClick(target: string) {
        const document = placeBeside(filePath, workspaceRoot, target);
        if (document) usePreviewStore.getState().openPreview(document);
      },
    }),
    [filePath, workspaceRoot, version],
  );
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it
    <div className="size-full overflow-y-auto" tabIndex={0}>
      <div className={classNames("mx-auto max-w-198 px-4 pb-8", paddedForBanner ? "pt-12" : "pt-4")}>
        {/* The head is shown as YAML code, since Markdown would make a heading of it. */}
        <MarkdownRenderer content={content.replace(HEAD, "~~~yaml\n$1\n~~~")} {...links} />
      </div>
    </div>
  );
}

import { useMemo } from "react";
import { MarkdownRenderer } from "../../messages/markdown/MarkdownRenderer.tsx";
import { classNames } from "../../shell/classNames.ts";
import type { FileVersion } from "../preview/fileVersion.ts";
import { usePreviewStore } from "../preview/previewStore.ts";
import { buildPreviewUrl } from "../preview/previewUrl.ts";
import { placeBeside } from "./placeBeside.ts";

/** Names and values between two lines of "---", as skills and notes begin with them. */
const HEAD = /^---[ \t]*\r?\n(?=[^\s:：]+[ \t]*[:：])(.*?)\r?\n---[ \t]*(?=\r?\n|$)/s;

interface MarkdownPreviewProps {
  filePath: string;
  workspaceRoot: string | null;
  content: string;
  version: FileVersion;
  /** Leaves room for a line that lies over the beginning of the text. */
  paddedForBanner: boolean;
}

/** A Markdown document, with the pictures and documents that it names by their place. */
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
        // A picture that was drawn anew with the document still has its name.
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
        {/* Markdown alone would draw the head as a heading. */}
        <MarkdownRenderer content={content.replace(HEAD, "~~~yaml\n$1\n~~~")} {...links} />
      </div>
    </div>
  );
}

/*
 * Moves clipboard content between the window and the web view. Copying writes straight to the
 * system clipboard, while a paste is read in full, files included, and then posted as one input.
 */
import type { PastedContent } from "../../shared/webViews.ts";
import { current, sendInput } from "./stageParts.ts";

export function copy({ text, html }: { text: string; html: string }): void {
  // An empty string adds no entry, so text without HTML offers no blank "text/html" to paste.
  const part = (type: string, content: string) => (content ? { [type]: new Blob([content], { type }) } : {});
  const item = new ClipboardItem({ ...part("text/plain", text), ...part("text/html", html) });
  // The browser refuses to write to the clipboard when the user has already left the window.
  navigator.clipboard.write([item]).catch(() => {});
}

export function hearPaste(event: ClipboardEvent): void {
  event.preventDefault();
  const data = event.clipboardData;
  if (!data) return;
  // Taken before the files are read, so the paste keeps the number of the view it was meant for.
  const { showing } = current;
  const texts = { text: data.getData("text/plain"), html: data.getData("text/html") };
  void Promise.all([...data.files].map(readFile)).then((files) =>
    sendInput({ kind: "paste", content: { ...texts, files } }, showing),
  );
}

function readFile(file: File): Promise<PastedContent["files"][number]> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onerror = () => reject(reader.error);
    reader.onload = () => {
      // Cuts the data URL's head: "data:image/png;base64,iVBO" becomes "iVBO".
      resolve({ name: file.name, type: file.type, data: String(reader.result).replace(/^.*,/, "") });
    };
    reader.readAsDataURL(file);
  });
}

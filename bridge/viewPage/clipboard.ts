import type { PastedContent } from "../../shared/webViews.ts";
import { bytesOf } from "../base64.ts";
import { WRAPPER_EVENTS } from "../viewWrappers/events.ts";
import { afterPage, focusedElement, isTextField, listen, report } from "./frame.ts";

export function watchCopies(): void {
  const tell = (text: string, html: string) => (text || html) && report({ kind: "copy", text, html });
  const copied = (event: ClipboardEvent) => {
    if (!event.isTrusted) return;
    afterPage(event, () => {
      const data = event.clipboardData;
      if (event.defaultPrevented) tell(data?.getData("text/plain") ?? "", data?.getData("text/html") ?? "");
      else tell(...selectedContent());
    });
  };
  listen("copy", copied);
  listen("cut", copied);
  listen<CustomEvent>(WRAPPER_EVENTS.copy, ({ detail }) => {
    // Any frame can report a copy. Only one in which the user has just acted may write to the clipboard.
    if (navigator.userActivation.isActive) tell(String(detail), "");
  });
}

function selectedContent(): [text: string, html: string] {
  const selection = getSelection();
  const field = focusedElement();
  if (isTextField(field)) return [field.type === "password" ? "" : String(selection), ""];
  if (!selection || selection.isCollapsed) return ["", ""];
  const range = selection.getRangeAt(0);
  // The elements around the selection are copied too, or a table's rows would arrive as loose words. This is done in a
  // separate document, in which no script runs and nothing is loaded.
  const inert = document.implementation.createHTMLDocument();
  let content: Node = inert.adoptNode(range.cloneContents());
  for (
    let node: Node | null = range.commonAncestorContainer;
    node && node !== document.body;
    node = node.parentNode
  ) {
    if (!(node instanceof Element)) continue;
    const around = inert.importNode(node);
    around.append(content);
    content = around;
  }
  inert.body.append(content);
  for (const unseen of inert.querySelectorAll("script, style")) unseen.remove();
  return [String(selection), inert.body.innerHTML];
}

export function paste({ text, html, files }: PastedContent): boolean {
  const clipboardData = new DataTransfer();
  if (text) clipboardData.setData("text/plain", text);
  if (html) clipboardData.setData("text/html", html);
  for (const { name, type, data } of files)
    clipboardData.items.add(new File([bytesOf(data)], name, { type }));
  const event = new ClipboardEvent("paste", {
    clipboardData,
    bubbles: true,
    cancelable: true,
    composed: true,
  });
  return (focusedElement() ?? document).dispatchEvent(event);
}

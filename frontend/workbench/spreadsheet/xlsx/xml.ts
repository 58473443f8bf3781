import { SaxesParser, type SaxesTagPlain } from "saxes";

/** An element under the name that it has without its prefix: each program chooses its own prefixes. */
export interface XmlElement {
  name: string;
  attributes: Record<string, string>;
  children: XmlElement[];
  /** The text that stands directly in it. */
  text: string;
}

/** "r:id" is "id". */
export const localName = (name: string) => name.slice(name.indexOf(":") + 1);

export class XmlTree {
  readonly #document: XmlElement = { name: "", attributes: {}, children: [], text: "" };
  readonly #open = [this.#document];

  get root(): XmlElement {
    const [root] = this.#document.children;
    if (!root) throw new Error("An empty part");
    return root;
  }

  openTag(tag: SaxesTagPlain): void {
    const attributes: Record<string, string> = {};
    for (const name in tag.attributes) attributes[localName(name)] = tag.attributes[name] ?? "";
    const element = { name: localName(tag.name), attributes, children: [], text: "" };
    this.#open.at(-1)?.children.push(element);
    this.#open.push(element);
  }

  closeTag(): void {
    this.#open.pop();
  }

  addText(text: string): void {
    const element = this.#open.at(-1);
    if (element) element.text += text;
  }
}

export function parseXml(text: string): XmlElement {
  const tree = new XmlTree();
  const parser = new SaxesParser({ xmlns: false, position: false });
  parser.on("opentag", (tag) => tree.openTag(tag));
  parser.on("closetag", () => tree.closeTag());
  parser.on("text", (text) => tree.addText(text));
  parser.on("cdata", (text) => tree.addText(text));
  parser.write(text).close();
  return tree.root;
}

export function childOf(element: XmlElement | undefined, name: string): XmlElement | undefined {
  return element?.children.find((child) => child.name === name);
}

export function childrenOf(element: XmlElement | undefined, name: string): XmlElement[] {
  return element?.children.filter((child) => child.name === name) ?? [];
}

/** An attribute that is a switch: present without being "0" or "false". */
export function isOn(value: string | undefined): boolean {
  return value !== undefined && value !== "0" && value !== "false";
}

export function escapeXml(text: string): string {
  return text.replace(/[&<>"\r]/g, (sign) => `&#${sign.charCodeAt(0)};`);
}

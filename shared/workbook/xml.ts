import { type XmlListener, XmlScanner } from "./XmlScanner.ts";

/** An XML element. Its name lacks the namespace prefix, since each program chooses its own prefixes. */
export interface XmlElement {
  name: string;
  attributes: Record<string, string>;
  children: XmlElement[];
  /** The text directly inside of the element, without that of its children. */
  text: string;
}

export class XmlTree implements XmlListener {
  readonly #document: XmlElement = { name: "", attributes: {}, children: [], text: "" };
  readonly #open = [this.#document];

  get root(): XmlElement {
    const [root] = this.#document.children;
    if (!root) throw new Error("An empty part");
    return root;
  }

  onOpen(name: string, { attributes }: XmlScanner): void {
    const element = { name, attributes, children: [], text: "" };
    this.#open.at(-1)?.children.push(element);
    this.#open.push(element);
  }

  onClose(): void {
    this.#open.pop();
  }

  onText(text: string): void {
    const element = this.#open.at(-1);
    if (element) element.text += text;
  }
}

export function parseXml(text: string): XmlElement {
  const tree = new XmlTree();
  new XmlScanner(text).scan(tree);
  return tree.root;
}

export function childOf(element: XmlElement | undefined, name: string): XmlElement | undefined {
  return element?.children.find((child) => child.name === name);
}

export function childrenOf(element: XmlElement | undefined, name: string): XmlElement[] {
  return element?.children.filter((child) => child.name === name) ?? [];
}

/** Whether an attribute that is a switch is on: it is present, and not "0" or "false". */
export function isOn(value: string | undefined): boolean {
  return value !== undefined && value !== "0" && value !== "false";
}

export function escapeXml(text: string): string {
  return text.replace(/[&<>"\r]/g, (sign) => `&#${sign.charCodeAt(0)};`);
}

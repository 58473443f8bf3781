import { REFERENCE_ATTRIBUTE } from "../../shared/pageAutomation.ts";
import { renderedText, shownValue } from "./elements.ts";
import { headingsOver, isForLetters } from "./headings.ts";
import { isField, nameOf, roleOf, wordsAround, wordsBeside } from "./names.ts";

/** The last reference that the agent was told, here or elsewhere. The host says it with each call. */
declare const lastReference: number;

/** The role says it already. */
const PLAIN_TYPES = /^(text|checkbox|radio|button|submit|reset)$/;
const LONGEST_NAME = 160;
const LONGEST_VALUE = 120;

interface Named {
  element: Element;
  role: string;
  name: string;
}

/** A line for each, with the reference that it keeps for as long as it is in the page. No other element gets it. */
export function describe(elements: Element[]): string[] {
  const references = referencesFor(elements);
  const named = elements.map((element) => ({ element, role: roleOf(element), name: nameOf(element) }));
  const surroundings = tellApart(named);
  // All is read before anything is written: each change of an attribute can cost the page a new layout.
  const lines = named.map((each, index) => {
    const own = surroundings.get(each.element);
    const around = own ?? (beginsForm(elements, index) ? headingsOver(each.element) : contextOf(each));
    return lineOf(each, references[index] ?? "", around);
  });
  elements.forEach((element, index) => {
    element.setAttribute(REFERENCE_ATTRIBUTE, references[index] ?? "");
  });
  return lines;
}

function referencesFor(elements: Element[]): string[] {
  const roots = new Set([document, ...elements.map((element) => element.getRootNode() as ShadowRoot)]);
  const known = [...roots].flatMap((root) => [...root.querySelectorAll(`[${REFERENCE_ATTRIBUTE}]`)]);
  const holders = Map.groupBy(known, (element) => element.getAttribute(REFERENCE_ATTRIBUTE));
  const numbers = [...holders.keys()].map((reference) => Number(reference?.slice(1)) || 0);
  let last = Math.max(lastReference, ...numbers);
  return elements.map((element) => {
    const own = element.getAttribute(REFERENCE_ATTRIBUTE);
    // A page that copies a row copies its references too.
    return own && holders.get(own)?.length === 1 ? own : `e${++last}`;
  });
}

function tellApart(named: Named[]): Map<Element, string | undefined> {
  // A reader can't tell a link that looks like a button from one.
  const namesakes = Map.groupBy(named, ({ role, name }) => `${role.replace("link", "button")} ${name}`);
  const known = [...namesakes.values()].filter(({ length }) => length > 1);
  return new Map(
    known.flatMap((group) => {
      const words = wordsAround(group);
      return group.map(({ element }, index) => [element, words[index]] as const);
    }),
  );
}

function lineOf(named: Named, reference: string, around: string): string {
  const { element, role } = named;
  const { disabled, checked, type } = element as HTMLInputElement;
  const isInput = element.localName === "input";
  const name = named.name.slice(0, LONGEST_NAME);
  const href = element.getAttribute("href")?.slice(0, LONGEST_NAME);
  const expanded = element.getAttribute("aria-expanded");
  const isBox = isInput && /^(checkbox|radio)$/.test(type);
  const value = isField(element) && !isBox ? enteredIn(element) : "";
  const options = element instanceof HTMLSelectElement ? optionsOf(element) : "";
  const parts = [
    role,
    name && ` ${quoted(name)}`,
    ` [ref=${reference}]`,
    isInput && !PLAIN_TYPES.test(type) && ` type=${quoted(type)}`,
    href && ` href=${quoted(href)}`,
    disabled === true && " disabled",
    (checked === true || element.ariaChecked === "true") && " checked",
    element.ariaSelected === "true" && " selected",
    element.ariaInvalid === "true" && " invalid",
    expanded !== null && ` expanded=${expanded}`,
    value && ` value=${quoted(value.slice(0, LONGEST_VALUE))}`,
    options && ` options=${quoted(options)}`,
    around && ` in ${quoted(around)}`,
  ];
  // A page must not be able to add elements of its own invention to the list.
  return parts
    .filter(Boolean)
    .join("")
    .replace(/[\r\n\u2028\u2029]+/g, " ");
}

/** Its first field says for all of them whose inquiry it answers. */
function beginsForm(elements: Element[], index: number): boolean {
  const [own, next] = elements.slice(index, index + 2).map(isField);
  return own === true && next === true && !elements.slice(index - 1, index).some(isField);
}

function contextOf({ element, role }: Named): string {
  if (isForLetters(element)) return headingsOver(element);
  // Lists to choose from are often made of elements that show the choice alone.
  const { previousElementSibling: before, nextElementSibling: after, className } = element;
  const isOneOfMany = [before, after].some((each) => each?.className === className);
  return /^(div|span|combobox)$/.test(role) && !isField(element) && !isOneOfMany ? wordsBeside(element) : "";
}

export function enteredIn(element: Element): string {
  if (element instanceof HTMLSelectElement)
    return [...element.selectedOptions].map(({ text }) => text).join(", ");
  return shownValue(element) || (element.matches("[contenteditable]") ? renderedText(element).trim() : "");
}

function optionsOf({ options }: HTMLSelectElement): string {
  const all = [...options].map(({ text }) => text).join(" | ");
  return all.length > LONGEST_NAME ? `${all.slice(0, LONGEST_NAME)}… (${options.length})` : all;
}

function quoted(text: string): string {
  return `"${text.replaceAll('"', '\\"')}"`;
}

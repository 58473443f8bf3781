import { firstLine, isVisible, oneLine, parentOf, renderedText } from "./elements.ts";

const FIELDS =
  "input:not([type=hidden], [type=button], [type=submit], [type=reset], [type=image]), select, textarea, [contenteditable]:not([contenteditable=false])";
const LONGEST_WORDS = 80;
/** Longer ones beside a field are seldom about it. */
const LONGEST_LABEL = 40;
/** How far from a field the words may stand that say what it is for. */
const MOST_STEPS_OUT = 3;

const rolesOfElements: Record<string, string> = {
  a: "link",
  button: "button",
  input: "textbox",
  textarea: "textbox",
  select: "combobox",
  summary: "button",
};

const rolesOfInputs: Record<string, string> = {
  checkbox: "checkbox",
  radio: "radio",
  button: "button",
  submit: "button",
  reset: "button",
  image: "button",
  range: "slider",
};

/** Both are written into. */
const textboxes = ["searchbox", "spinbutton"];

export function canonicalRole(role: string): string {
  const name = oneLine(role).toLowerCase();
  return textboxes.includes(name) ? "textbox" : name;
}

export function roleOf(element: Element): string {
  const { localName } = element;
  return (
    canonicalRole(element.getAttribute("role") ?? "") ||
    (localName === "input" && rolesOfInputs[(element as HTMLInputElement).type]) ||
    (element.matches("[contenteditable]") ? "textbox" : rolesOfElements[localName]) ||
    localName
  );
}

export function isField(element: Element): boolean {
  return element.matches(FIELDS);
}

export function nameOf(element: Element): string {
  return firstLine(givenNames(element)) || (element.getAttribute("name") ?? "");
}

/** All that says what an element is, the telling ones first. */
export function namesOf(element: Element): string[] {
  const told = [...givenNames(element)].map((name) => oneLine(name ?? "")).filter(Boolean);
  return told.length > 0 ? told : [element.getAttribute("name") ?? ""].filter(Boolean);
}

function* givenNames(element: Element): Generator<string | null | undefined> {
  const textOf = (id: string) =>
    renderedText((element.getRootNode() as Document | ShadowRoot).getElementById(id));
  const labels = [
    element.getAttribute("aria-label"),
    element.getAttribute("aria-labelledby")?.split(/\s+/).map(textOf).join(" "),
    ...[...((element as HTMLInputElement).labels ?? [])].map(textOfLabel),
  ].filter((label) => label?.trim());
  yield* labels;
  if (isField(element) && labels.length === 0) {
    yield headOfColumn(element);
    // Before the placeholder: many only say "Please enter".
    yield wordsBeside(element);
  }
  yield element.getAttribute("placeholder");
  if (!isField(element)) {
    yield renderedText(element);
    if (element instanceof HTMLInputElement) yield element.value;
  }
  yield element.getAttribute("title");
  yield element.getAttribute("alt");
  yield element.querySelector("img[alt]")?.getAttribute("alt");
}

/** Without what can be chosen in it. */
function textOfLabel(label: HTMLLabelElement): string {
  const controls = [...label.querySelectorAll("select, button")];
  return controls.reduce((text, control) => text.replace(renderedText(control), " "), renderedText(label));
}

/** An order has its fields in the rows of a table, whose head alone says what they are for. */
function headOfColumn(field: Element): string {
  const cell = field.closest("td");
  const table = cell?.closest("table");
  const head = table?.tHead?.rows[table.tHead.rows.length - 1] ?? table?.rows[0];
  const title = cell && head?.cells[cell.cellIndex];
  return title?.localName === "th" ? renderedText(title) : "";
}

/** Many forms are tables, with the words in one cell and the field in the next. */
export function wordsBeside(field: Element): string {
  const isBox = field.matches("[type=checkbox], [type=radio]");
  return firstLine([isBox ? wordsOn("nextSibling", field) : "", wordsOn("previousSibling", field)]);
}

function wordsOn(side: "nextSibling" | "previousSibling", field: Element): string {
  let place: Element | null = field;
  for (let steps = 0; place && steps <= MOST_STEPS_OUT; steps++, place = parentOf(place)) {
    for (let node = place[side]; node; node = node[side]) {
      const element = node instanceof Element ? node : undefined;
      // They belong to another one, or to the whole page.
      if (element && (element.matches(`${FIELDS}, h1, h2`) || element.querySelector(FIELDS))) return "";
      if (element && (!isVisible(element) || element.matches("a, button"))) continue;
      const words = oneLine(element ? renderedText(element) : node instanceof Text ? node.data : "");
      if (words) return words.length > LONGEST_LABEL ? "" : words;
    }
  }
  return "";
}

/** For elements that bear one name: the words around each that the others don't share, such as those of its row. */
export function wordsAround(namesakes: { element: Element; name: string }[]): string[] {
  const surroundings = surroundingsOf(namesakes.map(({ element }) => element));
  return namesakes.map(({ name }, index) => {
    const own = surroundings[index];
    if (own?.textContent === name) return "";
    const words = oneLine(renderedText(own)).replace(name, "");
    return oneLine(words).slice(0, LONGEST_WORDS);
  });
}

/** For each the largest part of the page that holds none of the others, such as its row. */
export function surroundingsOf(elements: Element[]): Element[] {
  const counts = new Map<Element, number>();
  for (const element of elements) {
    for (let place = parentOf(element); place; place = parentOf(place))
      counts.set(place, (counts.get(place) ?? 0) + 1);
  }
  return elements.map((element) => {
    let own = element;
    for (let place = parentOf(own); place && counts.get(place) === 1; place = parentOf(own)) own = place;
    return own;
  });
}

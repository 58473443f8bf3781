import { type Entry, isElementReference } from "../../shared/pageAutomation.ts";
import { enteredIn } from "./descriptions.ts";
import { elementsIn, findElement, isVisible, oneLine } from "./elements.ts";
import { isField, nameOf, surroundingsOf } from "./names.ts";

/** On what the agent has filled in: what stood there before. */
const EARLIER = "data-tavo-agent-earlier";
const LONGEST = 100;

export function noteEarlier(field: Element): void {
  if (!field.hasAttribute(EARLIER)) field.setAttribute(EARLIER, enteredIn(field));
}

export function entriesBeside(pressed: string): Entry[] {
  if (!elementsIn(document).some((element) => element.hasAttribute(EARLIER))) return [];
  const target = targetOf(pressed);
  const fields = fieldsOfRows();
  const pressedRows = new Set(fields.flatMap(({ name, row }) => (row.contains(target) ? name : [])));
  return fields.flatMap(({ field, row, name, place }) => {
    const [earlier, entered] = [field.getAttribute(EARLIER), enteredIn(field)];
    const isBeside = pressedRows.has(name) && !row.contains(target);
    return isBeside && earlier !== null && earlier !== entered ? { place, earlier, entered } : [];
  });
}

export function undone(entries: Entry[]): string[] {
  const fields = Map.groupBy(fieldsOfRows(), ({ place }) => place);
  return entries.flatMap(({ place, earlier, entered }) => {
    const [found, ...others] = fields.get(place) ?? [];
    if (!found || others.length > 0 || enteredIn(found.field) !== earlier) return [];
    const [where, before, wanted] = [place, earlier, entered].map((text) => text.slice(0, LONGEST));
    return `${where}：${before || "空"}（填的是 ${wanted}）`;
  });
}

/** Those that wait in their rows as they were entered, after a press that has sent its own row, or all of them. */
export function waiting(entries: Entry[], pressed: string): string[] {
  const target = targetOf(pressed);
  const fields = fieldsOfRows().filter(({ field }) => field.hasAttribute(EARLIER));
  const own = fields.filter(({ row }) => row.contains(target));
  const sent = own.length > 0 || entries.length > 0 ? own : fields;
  for (const { field } of sent) field.removeAttribute(EARLIER);
  return entries.flatMap(({ place, entered }) => {
    const isThere = fields.some((each) => each.place === place && enteredIn(each.field) === entered);
    return isThere ? `${place.slice(0, LONGEST)}：${entered.slice(0, LONGEST)}` : [];
  });
}

/** A key goes to the field that has the focus. */
function targetOf(pressed: string): Element | null {
  return isElementReference(pressed) ? findElement(pressed) : document.activeElement;
}

/** The page may draw them anew, so their places are their names and what stands before them in their rows. */
function fieldsOfRows(): { field: Element; row: Element; name: string; place: string }[] {
  const fields = elementsIn(document).filter((element) => isField(element) && isVisible(element));
  return [...Map.groupBy(fields, nameOf)].flatMap(([name, namesakes]) => {
    const rows = namesakes.length > 1 ? surroundingsOf(namesakes) : [];
    return rows.map((row, index) => {
      const field = namesakes[index] as Element;
      const before = document.createRange();
      before.setStartBefore(row);
      before.setEndBefore(field);
      return { field, row, name, place: oneLine(`${name} ${before}`) };
    });
  });
}

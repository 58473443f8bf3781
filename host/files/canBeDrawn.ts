/** Part of an SVG picture: an element with an id, to which others can refer, or the whole drawing. */
interface Part {
  elements: number;
  /** The parts of the picture that lie in this one, and the ids of those that it shows by reference. */
  holds: (Part | string)[];
}

const TOKEN = /<(\/?)[a-z_][\w:.-]*|(\/>)|\sid\s*=\s*["']([^"']*)|#([\w:.-]+)/gi;
const MOST_ELEMENTS = 500_000;
const DEEPEST = 1000;

/**
 * Whether a browser can draw an SVG picture. An element can show others by reference, and these again others: so a file
 * of three kilobytes can stand for more elements than any browser ever draws.
 */
export function canBeDrawn(svg: string): boolean {
  let count = 0;
  const drawing: Part = { elements: 0, holds: [] };
  const parts = new Map<string, Part>();
  /** For each element whose end has not come yet, the part of the drawing to which it belongs. */
  const open = [drawing];
  for (const [token, end, emptyEnd, id, reference] of svg.matchAll(TOKEN)) {
    if (++count > MOST_ELEMENTS) return false;
    const part = open.at(-1) ?? drawing;
    if (end || emptyEnd) open.pop();
    else if (id !== undefined) {
      const named: Part = { elements: 1, holds: [] };
      part.holds.push(named);
      parts.set(id, named);
      open.splice(-1, 1, named);
    } else if (reference) part.holds.push(reference);
    else if (token) {
      part.elements++;
      open.push(part);
    }
  }
  const sizes = new Map<Part, number>();
  const sizeOf = (part: Part, depth: number): number => {
    const known = sizes.get(part);
    if (known !== undefined) return known;
    if (depth > DEEPEST) return Number.POSITIVE_INFINITY;
    // While the size of a part is being found, it counts as 0: browsers don't draw an element that refers to itself.
    sizes.set(part, 0);
    let size = part.elements;
    for (const held of part.holds) {
      const shown = typeof held === "string" ? parts.get(held) : held;
      if (shown) size += sizeOf(shown, depth + 1);
    }
    sizes.set(part, size);
    return size;
  };
  return sizeOf(drawing, 0) <= MOST_ELEMENTS;
}

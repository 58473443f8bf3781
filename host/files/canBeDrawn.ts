/** An element that others can refer to, or the drawing itself. */
interface Part {
  elements: number;
  /** Parts in it, and names of parts that it shows once more. */
  holds: (Part | string)[];
}

const TOKEN = /<(\/?)[a-z_][\w:.-]*|(\/>)|\sid\s*=\s*["']([^"']*)|#([\w:.-]+)/gi;
const MOST_ELEMENTS = 500_000;
const DEEPEST = 1000;

/**
 * Whether an SVG picture has few enough elements once each reference stands for what it shows: three kilobytes can mean
 * more of them than any browser ever draws.
 */
export function canBeDrawn(svg: string): boolean {
  let count = 0;
  const drawing: Part = { elements: 0, holds: [] };
  const parts = new Map<string, Part>();
  /** For each open element, the part in which it lies. */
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
    // What refers to itself is not drawn.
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

// Finds imports that break the rules in floors.mjs or form a circle.
import { posix } from "node:path";

// Matches imports as the formatter leaves them: static ones begin a line, and paths are in double quotes.
const IMPORT =
  /^(?:import|export) (type )?(?:[^";]*? from )?"(\.[^"]*)"|(typeof )?\bimport\(\s*"(\.[^"]*)"\s*,?\s*\)/gm;

function importsOf(file, text) {
  return [...text.matchAll(IMPORT)].map(([, type, path, typeOf, latePath]) => ({
    target: posix.join(posix.dirname(file), (path ?? latePath).replace(/\?.*/, "")),
    typesOnly: Boolean(type ?? typeOf),
  }));
}

/** Describes the rule that this import breaks, or returns undefined. */
function brokenRule(halves, file, { target, typesOnly }) {
  const [[top, from], [targetTop, to]] = [file.split("/"), target.split("/")];
  const half = halves[top];
  if (!half || top !== targetTop || from === to || half.assembly.includes(from)) return undefined;
  if (half.assembly.includes(to)) return `${top}/${to} only assembles: nothing below imports it`;
  const [fromFloor, toFloor] = [from, to].map((name) => half.core.findIndex((floor) => floor.includes(name)));
  if (fromFloor >= 0) {
    if (toFloor < 0) return `the core never imports a feature: offer a place that ${to} fills`;
    return toFloor > fromFloor ? undefined : `imports run downwards only: ${to} is not below ${from}`;
  }
  if (toFloor >= 0) return undefined;
  if (!half.uses[from]?.includes(to)) return `a feature uses only those listed for it: ${from} has no ${to}`;
  return half.usesTypesOnly && !typesOnly
    ? `a feature is handed another's services and imports only their types`
    : undefined;
}

/** Walks all imports in depth. Each import of a file that is already on the current path closes a circle. */
function circlesOf(edges) {
  const circles = [];
  const done = new Set();
  const path = [];
  const visit = (node) => {
    if (path.includes(node)) circles.push([...path.slice(path.indexOf(node)), node]);
    if (path.includes(node) || done.has(node)) return;
    path.push(node);
    for (const next of new Set(edges.get(node))) visit(next);
    done.add(path.pop());
  };
  for (const node of edges.keys()) visit(node);
  return circles;
}

/** `sources` maps the path of each file, with forward slashes, to its text. Returns one line for each violation. */
export function findImportFaults(halves, sources) {
  const faults = [];
  const edges = new Map();
  for (const [file, text] of sources) {
    const imports = importsOf(file, text);
    edges.set(
      file,
      imports.map(({ target }) => target),
    );
    // Tests may import anything, because they put parts together as the assembly does.
    if (/\.test\.tsx?$/.test(file)) continue;
    for (const each of imports) {
      const rule = brokenRule(halves, file, each);
      if (rule) faults.push(`${file} imports ${each.target}, but ${rule}`);
    }
  }
  for (const circle of circlesOf(edges)) faults.push(`imports form no circle: ${circle.join(" -> ")}`);
  for (const [top, { uses }] of Object.entries(halves)) {
    for (const circle of circlesOf(new Map(Object.entries(uses)))) {
      faults.push(`the features of ${top} form no circle: ${circle.join(" -> ")}`);
    }
  }
  return faults;
}

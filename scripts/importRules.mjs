// Finds the imports that break the floors or close a circle.
import { posix } from "node:path";

// The formatter puts every static import at the start of a line and in double quotes.
const IMPORT =
  /^(?:import|export) (type )?(?:[^";]*? from )?"(\.[^"]*)"|(typeof )?\bimport\(\s*"(\.[^"]*)"\s*,?\s*\)/gm;

function importsOf(file, text) {
  return [...text.matchAll(IMPORT)].map(([, type, path, typeOf, latePath]) => ({
    target: posix.join(posix.dirname(file), (path ?? latePath).replace(/\?.*/, "")),
    typesOnly: Boolean(type ?? typeOf),
  }));
}

/** The rule that this import breaks, if any. */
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

/** One circle for each edge that leads back into the path being walked. */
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

/** `sources` maps each file's path, with forward slashes, to its text. Answers one line for each fault. */
export function findImportFaults(halves, sources) {
  const faults = [];
  const edges = new Map();
  for (const [file, text] of sources) {
    const imports = importsOf(file, text);
    edges.set(
      file,
      imports.map(({ target }) => target),
    );
    // A test puts together what it needs, as the assembly does.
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

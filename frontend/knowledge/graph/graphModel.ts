import type { KnowledgeGraph } from "../../../shared/knowledge/records.ts";

/** Colours of middle lightness, which can be seen in both the light and the dark theme. */
const CATEGORY_COLOURS = [
  "#5b7fe0",
  "#d9825b",
  "#3fa58a",
  "#a377d1",
  "#c9a03a",
  "#d4699a",
  "#4aa6c7",
  "#8a9a4b",
];

export interface GraphNode {
  id: string;
  label: string;
  category: string;
  colour: string;
  radius: number;
  /** 0 for the page with the most links, which is the first to get a label. */
  labelRank: number;
  /** The IDs of this page and of all pages linked with it. */
  neighbourhood: Set<string>;
  // The graph library writes position and speed into these fields.
  x?: number;
  y?: number;
  vx?: number;
  vy?: number;
}

export interface GraphLink {
  source: GraphNode;
  target: GraphNode;
}

export interface GraphModel {
  /** Those with the most links come first: they are painted first, and so keep their labels when labels collide. */
  nodes: GraphNode[];
  links: GraphLink[];
  categories: { name: string; colour: string; count: number }[];
}

/** Makes new objects, since the graph library writes into the nodes that it is given. */
export function graphModel(graph: KnowledgeGraph): GraphModel {
  const categories = [...Map.groupBy(graph.nodes, ({ category }) => category)].map(
    ([name, members], place) => ({
      name,
      colour: CATEGORY_COLOURS[place % CATEGORY_COLOURS.length] as string,
      count: members.length,
    }),
  );
  const colours = new Map(categories.map(({ name, colour }) => [name, colour]));
  const neighbourhoods = new Map(graph.nodes.map(({ id }) => [id, new Set([id])]));
  for (const { source, target } of graph.links) {
    neighbourhoods.get(source)?.add(target);
    neighbourhoods.get(target)?.add(source);
  }
  const nodes = graph.nodes
    .map((node) => ({ ...node, neighbourhood: neighbourhoods.get(node.id) as Set<string> }))
    .sort((left, right) => right.neighbourhood.size - left.neighbourhood.size)
    .map((node, labelRank) => ({
      ...node,
      labelRank,
      colour: colours.get(node.category) as string,
      radius: Math.min(2 + 0.9 * Math.sqrt(node.neighbourhood.size - 1), 16),
    }));
  const byId = new Map(nodes.map((node) => [node.id, node]));
  const links = graph.links.flatMap((link) => {
    const [source, target] = [byId.get(link.source), byId.get(link.target)];
    return source && target ? { source, target } : [];
  });
  return { nodes, links, categories };
}

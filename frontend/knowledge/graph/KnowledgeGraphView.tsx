/*
 * Shows the graph of linked pages from the knowledge store, or a failure, loading or empty state
 * in its place. `GraphCanvas` turns the records into a model, hands it to `drawGraph` together
 * with a div, and keeps the handle that comes back. The hidden categories live in React state, and
 * an effect passes them on to the drawing, so a click in the legend does not build the drawing
 * anew.
 */
import { Waypoints } from "lucide-react";
import { useEffect, useMemo, useRef, useState } from "react";
import type { KnowledgeGraph } from "../../../shared/knowledge/records.ts";
import { classNames } from "../../shell/classNames.ts";
import { format, useTexts } from "../../shell/i18n/language.ts";
import { knowledgeBaseTexts } from "../../shell/i18n/texts/knowledgeBase.ts";
import { EmptyState } from "../../shell/ui/EmptyState.tsx";
import { ErrorState } from "../../shell/ui/ErrorState.tsx";
import { LoadingState } from "../../shell/ui/LoadingState.tsx";
import { loadGraph, openDocument, useKnowledgeStore } from "../knowledgeStore.ts";
import { type DrawnGraph, drawGraph } from "./drawGraph.ts";
import { graphModel } from "./graphModel.ts";

export default function KnowledgeGraphView() {
  const texts = useTexts(knowledgeBaseTexts).graph;
  const { value: graph, failure } = useKnowledgeStore((state) => state.graph);
  // Tested before the graph, so a failure is shown even if the store still holds a graph.
  if (failure !== undefined) {
    return <ErrorState title={texts.loadFailed} detail={failure} onRetry={loadGraph} className="flex-1" />;
  }
  if (!graph) return <LoadingState className="p-8" />;
  if (graph.nodes.length === 0) {
    return (
      <EmptyState
        icon={<Waypoints size={28} />}
        title={texts.empty}
        hint={texts.emptyHint}
        className="flex-1"
      />
    );
  }
  return <GraphCanvas graph={graph} />;
}

function GraphCanvas({ graph }: { graph: KnowledgeGraph }) {
  const texts = useTexts(knowledgeBaseTexts).graph;
  // `graphModel` makes new objects at each call, and the drawing effect depends on the model.
  // Without the memo, the render caused by `setDrawn` would give a new model, which would start
  // the effect again, without end.
  const model = useMemo(() => graphModel(graph), [graph]);
  const element = useRef<HTMLDivElement>(null);
  const [drawn, setDrawn] = useState<DrawnGraph>();
  const [hidden, setHidden] = useState<ReadonlySet<string>>(new Set());
  useEffect(() => {
    if (!element.current) return;
    const drawing = drawGraph(element.current, model, openDocument);
    setDrawn(drawing);
    // Runs when the model changes or the view goes away, and stops the observers and listeners of
    // the old drawing.
    return drawing.destroy;
  }, [model]);
  // Depends on `drawn` too, so that a drawing made for a new graph also leaves out the categories
  // that are already hidden.
  useEffect(() => drawn?.hideCategories(hidden), [drawn, hidden]);
  const toggle = (name: string) => {
    const next = new Set(hidden);
    // `delete` returns true if the name was in the set, and then the category is shown again;
    // otherwise `add` returns the set with the name. The copy is needed because React skips a
    // state that is the same object.
    setHidden(next.delete(name) ? next : next.add(name));
  };

  return (
    <div className="relative min-h-0 flex-1">
      <div
        ref={element}
        role="img"
        aria-label={format(texts.description, { pages: model.nodes.length, links: model.links.length })}
        className="absolute inset-0 overflow-hidden"
      />
      <div className="overlay-scroll absolute bottom-4 left-4 max-h-1/2 rounded-card border border-border bg-card p-1 shadow-menu">
        {model.categories.map(({ name, colour, count }) => {
          const isShown = !hidden.has(name);
          return (
            <button
              key={name}
              type="button"
              title={texts.toggleCategory}
              aria-pressed={isShown}
              className={classNames(
                "flex h-7 w-full items-center gap-2 rounded-badge px-2 text-list -outline-offset-2 hover:bg-hover",
                !isShown && "opacity-40",
              )}
              onClick={() => toggle(name)}
            >
              <span
                className="size-2.5 shrink-0 rounded-full border-2"
                style={{ borderColor: colour, background: isShown ? colour : undefined }}
              />
              <span className={classNames("max-w-37.5 truncate", !isShown && "line-through")}>{name}</span>
              <span className="ml-auto pl-2 text-muted text-note tabular-nums">{count}</span>
            </button>
          );
        })}
      </div>
    </div>
  );
}

export const ANCHOR_ATTRIBUTE = "data-chat-anchor-key";

interface AnchorSnapshot {
  key: string;
  /** Distance from the container's upper edge to the row's; negative when the row begins above it. */
  top: number;
}

/** Keeps the row that a reader sees first in its place while the rows above it change. */
class SemanticScrollAnchorController {
  capture(container: HTMLElement): AnchorSnapshot | undefined {
    const edge = container.getBoundingClientRect().top;
    for (const row of container.querySelectorAll(`[${ANCHOR_ATTRIBUTE}]`)) {
      const { top, bottom } = row.getBoundingClientRect();
      const key = row.getAttribute(ANCHOR_ATTRIBUTE);
      if (bottom > edge) return key ? { key, top: top - edge } : undefined;
    }
  }

  restore(container: HTMLElement, { key, top }: AnchorSnapshot): void {
    const row = container.querySelector(`[${ANCHOR_ATTRIBUTE}="${CSS.escape(key)}"]`);
    if (!row) return;
    const edge = container.getBoundingClientRect().top;
    container.scrollTop += row.getBoundingClientRect().top - edge - top;
  }
}

export const semanticScrollAnchorController = new SemanticScrollAnchorController();

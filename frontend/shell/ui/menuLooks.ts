/** The look that every menu shares, whatever opens it. */
export const menuSurface =
  "z-(--tavo-layer-menu) min-w-35 rounded-card border border-border bg-card p-1 text-primary shadow-menu outline-none";

/**
 * Hover and focus share one background. Since the outline is hidden, that background is what shows
 * a keyboard user which entry has the focus.
 */
export const menuEntry =
  "flex min-h-8 w-full cursor-default select-none items-center gap-2 rounded-badge px-2 py-1 text-left text-list focus:outline-hidden hover:bg-hover focus:bg-hover data-disabled:pointer-events-none data-disabled:opacity-40";

export const menuLabel = "px-2 pt-1.5 pb-1 text-muted text-note";
export const menuSeparator = "mx-1 my-1 h-px bg-border";

import { useEffect, useState } from "react";

const STORAGE_KEY = "tavo.wiki.expandedCategories";

/**
 * Reads which folders of the tree are open: none until the user has opened one. If the stored value is damaged, only
 * `fallback` is open.
 */
function loadExpandedCategories(fallback: string | undefined): Set<string> {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? "[]");
    if (Array.isArray(stored)) return new Set(stored.filter((path) => typeof path === "string"));
  } catch {
    // The stored value is no JSON. The next change overwrites it.
  }
  return new Set(fallback ? [fallback] : []);
}

/** The open folders of the tree, kept between starts. The category of the page that is being read opens by itself. */
export function useExpandedCategories(activePath: string | undefined, firstFolder: string | undefined) {
  const activeCategory = activePath?.includes("/") ? activePath.split("/")[0] : undefined;
  const [expanded, setExpanded] = useState(() => loadExpandedCategories(activeCategory ?? firstFolder));
  useEffect(() => {
    if (activeCategory) setExpanded((paths) => new Set(paths).add(activeCategory));
  }, [activeCategory]);
  useEffect(() => localStorage.setItem(STORAGE_KEY, JSON.stringify([...expanded])), [expanded]);
  const toggle = (path: string) =>
    setExpanded((paths) => {
      const next = new Set(paths);
      return next.delete(path) ? next : next.add(path);
    });
  return { expanded, toggle };
}

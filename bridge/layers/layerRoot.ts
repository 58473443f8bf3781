/*
 * Creates the shadow root that holds the layers, once, when the module is first imported. The
 * other modules build their nodes with its helpers and reach the host through `desktop`.
 */
import type { Rectangle } from "../../shared/Rectangle.ts";
import type { LayerAccess } from "./LayerAccess.ts";
import { layerStyles } from "./layerStyles.ts";

declare const tavoDesktopLayerAccess: LayerAccess;

export const access = tavoDesktopLayerAccess;
export const { desktop } = access;

/** Stands outside of the body. Inside, the page would style it and take it for one of its own layers. */
export const layerHost = document.createElement("tavo-layers");
export const layerRoot = layerHost.attachShadow({ mode: "open" });
layerRoot.append(element("style", { textContent: layerStyles }));
document.documentElement.append(layerHost);

export function element<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Partial<HTMLElementTagNameMap[Tag]> = {},
  ...children: (Node | string)[]
): HTMLElementTagNameMap[Tag] {
  // Sets DOM properties, not attributes, hence names such as `className`. Children come last,
  // since a `textContent` set after them would remove them.
  const made = Object.assign(document.createElement(tag), properties);
  made.append(...children);
  return made;
}

/**
 * Takes CSS pixels. `left` and `top` have an effect only if the target is positioned, as `.stage`
 * and `.picker` are.
 */
export function placeAt(target: HTMLElement, { x, y, width, height }: Rectangle): void {
  Object.assign(target.style, { left: `${x}px`, top: `${y}px`, width: `${width}px`, height: `${height}px` });
}

/*
 * Adds the kit's styles to the page as soon as it is loaded, and publishes the two drawing
 * functions. The bottom layer gets just an empty element, removed when the session ends; `drawTop`
 * fills the top one.
 */
import type { MarlunGlobals } from "./contract.ts";
import { drawTop } from "./drawTop.ts";
import type { Session } from "./Session.ts";
import styles from "./styles.css?raw";

const style = document.createElement("style");
style.dataset.marlunRender = "";
style.textContent = styles;
document.head.append(style);

(globalThis as MarlunGlobals).MarlunRender = {
  initBottom(layer, { interactiveSession }) {
    const scene = document.createElement("div");
    scene.className = "designer-view marlun-scene";
    layer.replaceChildren(scene);
    (interactiveSession as Session).onRender("end", () => scene.remove());
  },
  initTop: (layer, { interactiveSession }) => drawTop(layer, interactiveSession as Session),
};

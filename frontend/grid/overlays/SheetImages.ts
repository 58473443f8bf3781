import type { Actions } from "../actions.ts";
import { h, mark, place } from "../dom/elements.ts";
import type { Lifetime } from "../dom/Lifetime.ts";
import type { Rect, SheetLayout } from "../layout/SheetLayout.ts";
import type { ImageAnchor, ImageRecord } from "../sheetRecord.ts";
import { clipToPane } from "./frames.ts";

const DIRECTIONS = ["nw", "n", "ne", "e", "se", "s", "sw", "w"];
const MIN_IMAGE_SIZE = 8;

interface Item {
  /** Covers the whole view, and cuts the picture off at the edges of its pane. */
  layer: HTMLElement;
  frame: HTMLElement;
  picture: HTMLImageElement;
  record: ImageRecord;
  /** Where the picture is while it is being dragged. */
  dragged?: ImageAnchor;
}

/** The pictures that float over the cells, as elements above the canvas. */
export class SheetImages {
  readonly el = h("div", "images");
  readonly #lifetime: Lifetime;
  readonly #actions: Actions;
  #items: Item[] = [];
  #layout: SheetLayout | undefined;
  #selected: Item | undefined;

  constructor(lifetime: Lifetime, actions: Actions) {
    this.#lifetime = lifetime;
    this.#actions = actions;
  }

  get hasSelection(): boolean {
    return this.#selected !== undefined;
  }

  clearSelection(): void {
    this.#selected = undefined;
  }

  /** Keeps the elements if the pictures are the same as before, so that the browser need not decode them again. */
  update(records: readonly ImageRecord[], layout: SheetLayout): void {
    this.#layout = layout;
    const isSame = (record: ImageRecord, index: number) =>
      this.#items[index]?.record.base64 === record.base64;
    if (records.length !== this.#items.length || !records.every(isSame)) {
      this.#selected = undefined;
      this.#items = records.map((record, index) => this.#item(record, index));
      this.el.replaceChildren(...this.#items.map(({ layer }) => layer));
    }
    this.#items.forEach((item, index) => {
      item.record = records[index] as ImageRecord;
      this.#place(item);
    });
  }

  #item(record: ImageRecord, index: number): Item {
    const src = `data:image/${record.extension};base64,${record.base64}`;
    const picture = h("img", "", { src, alt: "", draggable: "false" });
    const frame = h("div", "image", {}, picture);
    const item = { layer: h("div", "image-layer", {}, frame), frame, picture, record };
    picture.addEventListener("load", () => this.#place(item));
    if (this.#actions.allows({ type: "select-image" })) {
      mark(frame, "editable", true);
      frame.append(
        ...DIRECTIONS.map((direction) => h("div", "image-handle", { "data-direction": direction })),
      );
      frame.addEventListener("mousedown", (event) => this.#onPress(item, index, event));
    }
    return item;
  }

  #shownRect({ record, dragged, picture }: Item, layout: SheetLayout): Rect {
    return fitContainRect(
      layout.getImageDisplayRect(dragged ?? record.anchor),
      picture.naturalWidth / picture.naturalHeight,
    );
  }

  #place(item: Item): void {
    const layout = this.#layout;
    if (!layout) return;
    const rect = this.#shownRect(item, layout);
    const { rows, cols } = layout.paneOf(rect);
    // A picture that begins in frozen cells does not scroll, but may reach over the scrolling cells. So it is cut off
    // only at the left and upper edge of its pane.
    clipToPane(item.layer, {
      rows: { ...rows, to: layout.rows.length },
      cols: { ...cols, to: layout.cols.length },
    });
    item.layer.hidden = rect.width <= 0 || rect.height <= 0;
    mark(item.layer, "selected", item === this.#selected);
    place(item.frame, layout.inView(rect));
  }

  #onPress(item: Item, index: number, press: MouseEvent): void {
    const layout = this.#layout;
    if (press.button !== 0 || !layout) return;
    press.preventDefault();
    press.stopPropagation();
    const start = this.#shownRect(item, layout);
    const { direction } = (press.target as HTMLElement).dataset;
    const state = direction ? "resizing" : "dragging";
    this.#selected = item;
    this.#actions.report({ type: "select-image" });
    mark(item.frame, state, true);
    this.#lifetime.trackPointer(
      ({ clientX, clientY }) => {
        const [dx, dy] = [clientX - press.clientX, clientY - press.clientY];
        if (!item.dragged && Math.abs(dx) < 1 && Math.abs(dy) < 1) return;
        const moved = { ...start, left: start.left + dx, top: start.top + dy };
        item.dragged = layout.applyAnchorRect(
          item.record.anchor,
          direction ? resizeRect(start, direction, dx, dy) : moved,
        );
        this.#place(item);
      },
      () => {
        const anchor = item.dragged;
        item.dragged = undefined;
        mark(item.frame, state, false);
        if (anchor) this.#actions.report({ type: "place-image", index, anchor });
      },
    );
  }
}

/** Fits a picture undistorted into the middle of the box. Before it has loaded, it gets the whole box. */
function fitContainRect(box: Rect, ratio: number): Rect {
  const difference = box.width / box.height - ratio;
  if (!Number.isFinite(difference) || Math.abs(difference) < 0.001) return box;
  const [width, height] = difference > 0 ? [box.height * ratio, box.height] : [box.width, box.width / ratio];
  return {
    left: box.left + (box.width - width) / 2,
    top: box.top + (box.height - height) / 2,
    width,
    height,
  };
}

/** Resizes a picture by one of its handles. The opposite edge stays where it is. */
function resizeRect({ left, top, width, height }: Rect, direction: string, dx: number, dy: number): Rect {
  const resized = (start: number, size: number, travel: number, near: string, far: string) => {
    if (direction.includes(far)) return [start, Math.max(MIN_IMAGE_SIZE, size + travel)] as const;
    const next = direction.includes(near) ? Math.max(MIN_IMAGE_SIZE, size - travel) : size;
    return [start + size - next, next] as const;
  };
  const [[x, across], [y, down]] = [resized(left, width, dx, "w", "e"), resized(top, height, dy, "n", "s")];
  return { left: x, top: y, width: across, height: down };
}

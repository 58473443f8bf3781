/*
 * Offers the commands for the cells as a menu, built from a fixed table of groups. `Menu` calls
 * the entry callback at each opening, so the texts, the enabled state and the choice of entries
 * follow the present selection. Choosing an entry passes its action object from the table to
 * `report`. `setPosition` is the way in for a caller with a point: it works out a corner and hands
 * it to the inherited `show`, which builds the entries.
 */
import type { Actions, GridAction } from "../actions.ts";
import type { IconName } from "../dom/icons.ts";
import type { Lifetime } from "../dom/Lifetime.ts";
import { shownKeys } from "../dom/shownKeys.ts";
import type { Point } from "../layout/SheetLayout.ts";
import { type TextKey, t } from "../texts/locale.ts";
import { Menu } from "./Popup.ts";

type Entry = [title: TextKey, icon: IconName, action: GridAction, shortcut?: string];

const ENTRIES: Entry[][] = [
  [
    ["contextmenu.copy", "copy", { type: "copy" }, "Ctrl+C"],
    ["contextmenu.cut", "cut", { type: "cut" }, "Ctrl+X"],
    ["contextmenu.paste", "paste", { type: "paste", what: "all" }, "Ctrl+V"],
    ["contextmenu.pasteValue", "values", { type: "paste", what: "text" }, "Ctrl+Shift+V"],
    ["contextmenu.pasteFormat", "brush", { type: "paste", what: "format" }, "Ctrl+Alt+V"],
  ],
  [
    ["contextmenu.insertRow", "insert-row", { type: "insert", dimension: "row" }],
    ["contextmenu.insertColumn", "insert-column", { type: "insert", dimension: "column" }],
  ],
  [
    ["contextmenu.deleteRow", "trash", { type: "delete", dimension: "row" }],
    ["contextmenu.deleteColumn", "trash", { type: "delete", dimension: "column" }],
    ["contextmenu.deleteCellText", "clear-all", { type: "clear", what: "text" }],
    ["contextmenu.hide", "eye-closed", { type: "hide" }],
  ],
  [
    ["contextmenu.hyperlink", "link", { type: "open-hyperlink-dialog" }],
    ["contextmenu.validation", "checklist", { type: "open-validation-dialog" }],
  ],
  [
    ["contextmenu.celleditable", "edit", { type: "editable", editable: true }],
    ["contextmenu.cellnoneditable", "lock", { type: "editable", editable: false }],
  ],
];

export class GridContextMenu extends Menu {
  /** "Hide" is offered only while whole rows or columns are selected. */
  constructor(lifetime: Lifetime, { report, allows }: Actions, hasWholeLines: () => boolean) {
    // An entry that is not allowed stays visible but disabled, while "hide" is left out
    // altogether. Its group has other entries, so no empty group is left between two dividers.
    super(lifetime, "menu context-menu", t("label.cells"), () =>
      ENTRIES.map((group) =>
        group
          .filter(([, , action]) => action.type !== "hide" || hasWholeLines())
          .map(([title, icon, action, shortcut]) => ({
            title: t(title),
            icon,
            label: shortcut && shownKeys(shortcut),
            disabled: !allows(action),
            choose: () => report(action),
          })),
      ),
    );
  }

  /** Opens at a point of the window, towards the side of the view that has more room. */
  setPosition({ x, y }: Point, view: DOMRect): void {
    // With a view from 100 to 700, a press at y = 450 lies below the middle, 400, so a menu 200
    // high gets its top at 250.
    const upwards = y > view.top + view.height / 2;
    this.show(({ width, height }) => ({
      left: view.right - x <= width ? x - width : x,
      top: upwards ? y - height : y,
    }));
  }
}

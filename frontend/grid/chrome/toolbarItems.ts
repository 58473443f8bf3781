/*
 * Describes the toolbar as data, in groups of items that name their icon, tip and actions.
 * Whatever depends on the sheet is a function of `ToolbarState`, to be called again for each new
 * state, while tips are translated once when the list is built. The small builders fill in one
 * item each and `toolbarItems` arranges the results. Actions are plain objects, so they can be
 * checked for permission before anyone presses a button.
 */
import type { GridAction } from "../actions.ts";
import { formatsByKey } from "../cells/formats.ts";
import { type IconName, icon } from "../dom/icons.ts";
import { shownKeys } from "../dom/shownKeys.ts";
import { baseFonts, fontSizes } from "../fonts.ts";
import { FUNCTION_MENU } from "../formula/functions.ts";
import { canUnmerge } from "../model/formatting.ts";
import type { SheetModel } from "../model/SheetModel.ts";
import { freezeIsActive } from "../model/structure.ts";
import type { FullStyle, GridSettings } from "../settings.ts";
import type { Align, CellStyle, FormatKey, VerticalAlign } from "../sheetRecord.ts";
import { t } from "../texts/locale.ts";
import type { MenuEntry } from "./Popup.ts";

/** Everything that decides which toolbar buttons are pressed or disabled, and what they show. */
export interface ToolbarState {
  model: SheetModel;
  /** The style of the active cell. */
  style: FullStyle;
  saveEnabled: boolean;
}

/**
 * A menu entry that carries its action as data in place of a `choose` callback. Whoever builds the
 * menu adds the callback.
 */
type Choice = Omit<MenuEntry, "choose"> & { action: GridAction };
type Of<Value> = (state: ToolbarState) => Value;

/**
 * `kind` decides which further fields exist. A missing `enabled` means the item sets no condition
 * of its own. The `action` of a toggle receives the wanted new state, not the present one.
 */
export type ToolbarItem = { name: string; tip: string; enabled?: Of<boolean> } & (
  | { kind: "button"; icon: IconName; action: GridAction }
  | { kind: "toggle"; icon: IconName; active: Of<boolean>; action(on: boolean): GridAction }
  | { kind: "menu"; header: Of<Node | string>; choices: Of<Choice[][]> }
  | { kind: "color"; icon: IconName; field: "color" | "bgcolor" }
  | { kind: "border"; icon: IconName }
);

/**
 * Holds only the fields to change, so choosing a font size sends `{ font: { size } }` and says
 * nothing about the font's name.
 */
const style = (fields: CellStyle): GridAction => ({ type: "style", fields });

/**
 * The name doubles as the icon's name, so it must be an `IconName`. `enabled` may be left
 * undefined.
 */
function plain(name: IconName, tip: string, action: GridAction, enabled?: Of<boolean>): ToolbarItem {
  return { kind: "button", name, icon: name, tip, action, enabled };
}

function toggle(
  name: IconName,
  tip: string,
  active: Of<boolean>,
  action: (on: boolean) => GridAction,
): ToolbarItem {
  return { kind: "toggle", name, icon: name, tip, active, action };
}

function menu(name: string, tip: string, header: Of<Node | string>, choices: Of<Choice[][]>): ToolbarItem {
  return { kind: "menu", name, tip, header, choices };
}

function formatItem(): ToolbarItem {
  // Each inner array becomes one group of the menu, in this order.
  const groups: FormatKey[][] = [
    ["normal", "text"],
    ["number", "number_plain", "percent"],
    ["rmb", "usd", "eur"],
    ["date", "time", "datetime", "duration"],
  ];
  // A key without a known format gets the title of `normal`, so the header always has a text to
  // show. In that case no entry of the menu is checked.
  const titleOf = (key: FormatKey) => t((formatsByKey[key] ?? formatsByKey.normal).title);
  return menu(
    "format",
    t("toolbar.format"),
    (state) => titleOf(state.style.format),
    (state) =>
      groups.map((keys) =>
        keys.map((format) => ({
          title: titleOf(format),
          label: formatsByKey[format].label,
          checked: format === state.style.format,
          action: style({ format }),
        })),
      ),
  );
}

function fontItems(): ToolbarItem[] {
  // A cell may use a font that the menu does not offer. The header then shows the raw font name,
  // and no entry is checked.
  const titleOf = (name: string) => baseFonts.flat().find(({ key }) => key === name)?.title ?? name;
  const names: Of<Choice[][]> = ({ style: { font } }) =>
    baseFonts.map((fonts) =>
      fonts.map(({ key, title }) => ({
        title,
        font: key,
        checked: key === font.name,
        action: style({ font: { name: key } }),
      })),
    );
  // A single group. A size missing from the list still appears in the header, which reads it from
  // the style.
  const sizes: Of<Choice[][]> = ({ style: { font } }) => [
    fontSizes.map((size) => ({
      title: String(size),
      checked: size === font.size,
      action: style({ font: { size } }),
    })),
  ];
  return [
    menu("font-name", t("toolbar.fontName"), (state) => titleOf(state.style.font.name), names),
    menu("font-size", t("toolbar.fontSize"), (state) => String(state.style.font.size), sizes),
  ];
}

/**
 * The field serves as style property, item name and part of the translation key, while the value
 * completes the icon's name. For `valign` and "top" the icon is `align-top` and the action sets `{
 * valign: "top" }`.
 */
function alignItem(field: "align" | "valign", titles: [Align | VerticalAlign, string][]): ToolbarItem {
  return menu(
    field,
    t(`toolbar.${field}`),
    (state) => icon(`align-${state.style[field]}`),
    (state) => [
      titles.map(([value, title]) => ({
        title,
        icon: `align-${value}`,
        checked: value === state.style[field],
        action: style({ [field]: value }),
      })),
    ],
  );
}

function formulaItem(): ToolbarItem {
  // Built once, because these choices do not depend on the state. The title keeps the first letter
  // and lowers the rest: `SUM` becomes `Sum`, while the action keeps the key unchanged.
  const choices = FUNCTION_MENU.map((keys) =>
    keys.map(
      (key): Choice => ({ title: key[0] + key.slice(1).toLowerCase(), action: { type: "formula", key } }),
    ),
  );
  return menu(
    "formula",
    t("toolbar.formula"),
    () => icon("formula"),
    () => choices,
  );
}

/** The toolbar from left to right, in groups with a divider between them. */
export function toolbarItems({ mode, showEditExternally }: GridSettings): ToolbarItem[][] {
  // The name is at once the icon, the translation key and a boolean property at the top level of
  // the style.
  const flag = (name: "underline" | "strike" | "textwrap") =>
    toggle(
      name,
      t(`toolbar.${name}`),
      (state) => state.style[name],
      (on) => style({ [name]: on }),
    );
  // These two flags sit inside `font`, so both reading and writing go one level deeper. The tip is
  // passed in because its translation key differs from the name.
  const fontFlag = (name: "bold" | "italic", tip: string) =>
    toggle(
      name,
      tip,
      (state) => state.style.font[name],
      (on) => style({ font: { [name]: on } }),
    );
  const color = (field: "color" | "bgcolor"): ToolbarItem => ({
    kind: "color",
    name: field,
    icon: field,
    tip: t(`toolbar.${field}`),
    field,
  });
  // For modes and structure kept in the model rather than in the cell's style. The action says
  // which way to switch, so the receiver need not work it out.
  const switched = (type: "paintformat" | "merge" | "freeze", active: (model: SheetModel) => boolean) =>
    toggle(
      type,
      t(`toolbar.${type}`),
      ({ model }) => active(model),
      (on) => ({ type, on }),
    );
  const editExternally = plain("external-editor", t("toolbar.editExternally"), { type: "edit-externally" });
  // Besides permission, this button depends on `saveEnabled`, which the owner of the state
  // supplies.
  const save = plain(
    "save",
    `${t("toolbar.save")} (${shownKeys("Ctrl+S")})`,
    { type: "save" },
    (state) => state.saveEnabled,
  );
  // Here the filter toggle differs from the others: it ignores the wanted state and reports the
  // same action both ways, so the receiver has to tell on from off.
  const overview: ToolbarItem[] = [
    plain("find", t("toolbar.find"), { type: "find" }),
    toggle(
      "autofilter",
      t("toolbar.autofilter"),
      ({ model }) => !!model.content.autoFilter,
      () => ({ type: "autofilter" }),
    ),
    formulaItem(),
    switched("freeze", freezeIsActive),
  ];
  // Undo and redo follow the model's history. Read mode leaves out "save" but keeps "save as".
  // Merge adds its own condition to the toggle it spreads: the selection must cover more than one
  // cell.
  const tools: ToolbarItem[][] = [
    [
      plain("undo", t("toolbar.undo"), { type: "undo" }, ({ model }) => model.canUndo()),
      plain("redo", t("toolbar.redo"), { type: "redo" }, ({ model }) => model.canRedo()),
      switched("paintformat", (model) => model.clipboard?.kind === "format"),
      plain("clearformat", t("toolbar.clearformat"), { type: "clear", what: "format" }),
    ],
    [
      ...(showEditExternally ? [editExternally] : []),
      ...(mode === "read" ? [] : [save]),
      plain("save-as", t("toolbar.saveAs"), { type: "save-as" }),
    ],
    [formatItem()],
    fontItems(),
    [
      fontFlag("bold", t("toolbar.fontBold")),
      fontFlag("italic", t("toolbar.fontItalic")),
      flag("underline"),
      flag("strike"),
      color("color"),
    ],
    [
      color("bgcolor"),
      { kind: "border", name: "border", icon: "border", tip: t("toolbar.border") },
      { ...switched("merge", canUnmerge), enabled: ({ model }) => model.selector.range.multiple() },
    ],
    [
      alignItem(
        "align",
        (["left", "center", "right"] as const).map((value) => [value, t(`align.${value}`)]),
      ),
      alignItem(
        "valign",
        (["top", "middle", "bottom"] as const).map((value) => [value, t(`valign.${value}`)]),
      ),
      flag("textwrap"),
    ],
  ];
  // `overview` forms the last group, so it is also the first of these groups to move into the
  // overflow popup when space runs short.
  return [...tools, overview];
}

import { Variant } from "@jellybrick/dbus-next";
import type { BusInterface } from "../SessionBus.ts";
import type { TrayEntry } from "./Tray.ts";

/** The id of the menu itself. Its entries have the ids 1, 2 and so on. */
const ROOT = 0;

/** The tray icon's menu on Linux, as an object on D-Bus from which the desktop's panel draws it. */
export function trayMenu(entries: (TrayEntry | null)[]): BusInterface {
  const properties = (id: number): Record<string, Variant> => {
    if (id === ROOT) return { "children-display": new Variant("s", "submenu") };
    const entry = entries[id - 1];
    // A single underscore would underline the next letter as a keyboard shortcut.
    if (entry) return { label: new Variant("s", entry.label.replaceAll("_", "__")) };
    return { type: new Variant("s", "separator") };
  };
  const item = (id: number) => new Variant("(ia{sv}av)", [id, properties(id), []]);
  const react = (id: number, event: string) => {
    if (event === "clicked") entries[id - 1]?.choose();
  };

  return {
    name: "com.canonical.dbusmenu",
    properties: {
      Version: new Variant("u", 3),
      TextDirection: new Variant("s", "ltr"),
      Status: new Variant("s", "normal"),
      IconThemePath: new Variant("as", []),
    },
    methods: {
      GetLayout: (parent: number) => {
        const children = parent === ROOT ? entries.map((_, index) => item(index + 1)) : [];
        return ["u(ia{sv}av)", 1, [parent, properties(parent), children]];
      },
      GetGroupProperties: (ids: number[]) => ["a(ia{sv})", ids.map((id) => [id, properties(id)])],
      GetProperty: (id: number, name: string) => ["v", properties(id)[name] ?? new Variant("s", "")],
      Event: (id: number, event: string) => {
        react(id, event);
        return [""];
      },
      EventGroup: (events: [id: number, event: string][]) => {
        for (const [id, event] of events) react(id, event);
        return ["ai", []];
      },
      AboutToShow: () => ["b", false],
      AboutToShowGroup: () => ["aiai", [], []],
    },
  };
}

/*
 * Acts as the desktop's side of a tray icon. One bus connection takes the program's registration,
 * a second one calls the program back under the name it registered. Every question goes through
 * `#ask`, which waits for that name. The menu's path is among the icon's properties, so reading
 * the menu or choosing from it asks for those first.
 */
import { Message, type MessageBus, sessionBus, Variant } from "@jellybrick/dbus-next";
import type { TestBus } from "./TestBus.ts";
import { until } from "./TestHost.ts";

const ITEM = "org.kde.StatusNotifierItem";
const MENU = "com.canonical.dbusmenu";

/**
 * Children are wrapped in variants because a D-Bus signature can't describe a type that contains
 * itself.
 */
type MenuLayout = [id: number, properties: Record<string, Variant>, children: Variant<MenuLayout>[]];

/** A desktop's panel with room for one tray icon. */
export class TestPanel {
  readonly #bus: MessageBus;
  /**
   * Empty until the program registers; a later registration replaces the name.
   */
  #item = "";

  private constructor(bus: MessageBus) {
    this.#bus = bus;
  }

  static async start(bus: TestBus): Promise<TestPanel> {
    const panel = new TestPanel(sessionBus({ busAddress: bus.address }));
    await bus.play("org.kde.StatusNotifierWatcher", {
      "StatusNotifierWatcher.RegisterStatusNotifierItem": ([name]) => {
        panel.#item = name;
        return [""];
      },
      "Properties.Get": () => ["v", new Variant("b", true)],
    });
    return panel;
  }

  async #ask(path: string, name: string, member: string, signature: string, ...body: unknown[]) {
    // A test may ask before the program has registered; if it never does, `until` throws at its
    // time limit.
    await until(() => this.#item);
    const call = new Message({
      destination: this.#item,
      path,
      interface: name,
      member,
      signature,
      body,
    });
    return (await this.#bus.call(call))?.body ?? [];
  }

  /** What the program says about its icon. */
  async icon(): Promise<Record<string, unknown>> {
    const [properties] = await this.#ask(
      "/StatusNotifierItem",
      "org.freedesktop.DBus.Properties",
      "GetAll",
      "s",
      ITEM,
    );
    const entries = Object.entries(properties as Record<string, Variant>);
    return Object.fromEntries(entries.map(([name, { value }]) => [name, value]));
  }

  async click(): Promise<void> {
    await this.#ask("/StatusNotifierItem", ITEM, "Activate", "ii", 0, 0);
  }

  /** The labels of the menu's entries by their ids; a line between them has none. */
  async menu(): Promise<Map<number, string | undefined>> {
    const { Menu } = await this.icon();
    // Parent 0 is the menu's root, depth -1 asks for all levels, and the empty list for all
    // properties.
    const [, layout] = await this.#ask(String(Menu), MENU, "GetLayout", "iias", 0, -1, []);
    const [, , children] = layout as MenuLayout;
    // Only the root's direct children are listed, not the entries of submenus.
    return new Map(children.map(({ value: [id, { label }] }) => [id, label?.value as string]));
  }

  async choose(label: string): Promise<void> {
    const { Menu } = await this.icon();
    // The ids are asked for anew with each choice; of two equal labels the first one wins.
    const [id] = [...(await this.menu())].find(([, text]) => text === label) ?? [];
    await this.#ask(String(Menu), MENU, "Event", "isvu", id, "clicked", new Variant("s", ""), 0);
  }

  stop(): void {
    this.#bus.disconnect();
  }
}

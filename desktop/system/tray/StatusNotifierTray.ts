import { readFile } from "node:fs/promises";
import { Variant } from "@jellybrick/dbus-next";
import { type BusInterface, SessionBus } from "../SessionBus.ts";
import type { Tray, TrayOptions } from "./Tray.ts";
import { trayMenu } from "./trayMenu.ts";

const WATCHER = "org.kde.StatusNotifierWatcher";
const ITEM_PATH = "/StatusNotifierItem";
const MENU_PATH = "/StatusNotifierItem/Menu";

/** The tray icon on Linux. The desktop's panel draws it, and asks over D-Bus for the picture and the menu. */
export class StatusNotifierTray implements Tray {
  #visible = false;
  readonly #bus: SessionBus;
  readonly #name: string;

  private constructor(bus: SessionBus, name: string) {
    this.#bus = bus;
    this.#name = name;
  }

  static async open(options: TrayOptions): Promise<StatusNotifierTray | undefined> {
    const png = await readFile(options.png);
    const bus = await SessionBus.connect();
    if (!bus) return undefined;
    const icon = await readPixels(png);
    bus.serve(ITEM_PATH, statusNotifierItem(options, icon));
    bus.serve(MENU_PATH, trayMenu(options.menu));
    const name = `org.kde.StatusNotifierItem-${process.pid}-1`;
    await bus.raw.requestName(name);
    const tray = new StatusNotifierTray(bus, name);
    // The panel may start later than the host, or restart after a crash. The icon has to be registered again then.
    const change = { interface: "org.freedesktop.DBus", member: "NameOwnerChanged" };
    await bus.onSignal(change, ([changed]) => {
      if (changed === WATCHER) void tray.#register();
    });
    await tray.#register();
    return tray;
  }

  get visible(): boolean {
    return this.#visible;
  }

  async #register(): Promise<void> {
    const watcher = { destination: WATCHER, path: "/StatusNotifierWatcher" };
    try {
      await this.#bus.call({
        ...watcher,
        interface: WATCHER,
        member: "RegisterStatusNotifierItem",
        signature: "s",
        body: [this.#name],
      });
      const [hasPanel] = await this.#bus.call({
        ...watcher,
        interface: "org.freedesktop.DBus.Properties",
        member: "Get",
        signature: "ss",
        body: [WATCHER, "IsStatusNotifierHostRegistered"],
      });
      this.#visible = (hasPanel as { value: boolean }).value;
    } catch {
      this.#visible = false;
    }
  }

  async close(): Promise<void> {
    this.#bus.close();
  }
}

/** A picture as D-Bus wants it: width, height, and for each pixel four bytes: alpha, red, green, blue. */
type Pixels = [width: number, height: number, bytes: Buffer];

async function readPixels(png: Buffer): Promise<Pixels> {
  // Imported only here, so that it doesn't slow the start on other systems.
  const { PNG } = await import("pngjs");
  const { width, height, data } = PNG.sync.read(png);
  const bytes = Buffer.alloc(data.length);
  for (let at = 0; at < data.length; at += 4) {
    bytes[at] = data[at + 3] as number;
    data.copy(bytes, at + 1, at, at + 3);
  }
  return [width, height, bytes];
}

function statusNotifierItem({ id, tooltip, onClick }: TrayOptions, icon: Pixels): BusInterface {
  return {
    name: "org.kde.StatusNotifierItem",
    properties: {
      Category: new Variant("s", "ApplicationStatus"),
      Id: new Variant("s", id),
      Title: new Variant("s", tooltip),
      Status: new Variant("s", "Active"),
      WindowId: new Variant("i", 0),
      IconName: new Variant("s", ""),
      IconPixmap: new Variant("a(iiay)", [icon]),
      ToolTip: new Variant("(sa(iiay)ss)", ["", [], tooltip, ""]),
      ItemIsMenu: new Variant("b", false),
      Menu: new Variant("o", MENU_PATH),
    },
    methods: {
      Activate: () => {
        onClick();
        return [""];
      },
    },
  };
}

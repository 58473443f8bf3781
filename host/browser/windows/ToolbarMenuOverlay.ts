import type { AppWindow } from "../../../desktop/window/AppWindow.ts";
import type { ChildFrame } from "../../../desktop/window/ChildFrame.ts";
import type { MenuAction, PageAppearance } from "../../../shared/browserWindows.ts";
import { TOOLBAR_MENU_ACTION } from "../channels.ts";
import { frameMaker } from "./panelFrames.ts";

const ANCHOR_GAP_PX = 6;
/** How far a right-aligned menu reaches beyond its anchor, which is the left edge of the button that opens it. */
const RIGHT_OVERHANG_PX = 30;

const READ_APPEARANCE = `({
  theme: document.documentElement.classList.contains("dark") ? "dark" : "light",
  locale: document.documentElement.lang,
})`;

export interface PopupMenu {
  /** Parameters in the address of the menu's page, which tell it what to draw. */
  query: Record<string, string>;
  /** Width and height of what the menu's page draws. */
  width: number;
  height: number;
  align: "left" | "right";
  act(action: MenuAction): Promise<number>;
}

/** Shows one menu at a time, above the web page. The desktop layer keeps it inside the window. */
export class ToolbarMenuOverlay {
  readonly #window: AppWindow;
  readonly #makeFrame: ReturnType<typeof frameMaker>;
  readonly #stops: (() => void)[];
  #frame: ChildFrame | undefined;

  constructor(window: AppWindow) {
    this.#window = window;
    this.#makeFrame = frameMaker(window, "menu");
    this.#stops = [
      window.stateChanged.on(({ hidden }) => hidden && this.close()),
      window.pageChanged.on(() => this.close()),
    ];
  }

  /** Resolves when the menu is shown, or another one has taken its place. */
  async show(
    anchor: { x: number; y: number },
    { query, width, height, align, act }: PopupMenu,
  ): Promise<void> {
    const appearance = await this.#window.evaluate<PageAppearance>(READ_APPEARANCE);
    this.close();
    const frame = this.#makeFrame({ ...query, ...appearance });
    this.#frame = frame;
    frame.handle(TOOLBAR_MENU_ACTION, (action: MenuAction) =>
      action === "dismiss" ? this.close() : act(action),
    );
    const x = align === "left" ? anchor.x : anchor.x - width + RIGHT_OVERHANG_PX;
    frame.setBounds({ x: Math.round(x), y: Math.round(anchor.y + ANCHOR_GAP_PX), width, height });
    try {
      await frame.loaded;
    } catch (error) {
      if (this.#frame !== frame) return;
      this.close();
      throw error;
    }
    if (this.#frame !== frame) return;
    frame.blurred.on(() => this.close());
    frame.show({ focus: true });
  }

  close(): void {
    this.#frame?.close();
    this.#frame = undefined;
  }

  dispose(): void {
    this.close();
    for (const stop of this.#stops) stop();
  }
}

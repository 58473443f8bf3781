import type { PageNotification, PageNotificationEvent } from "../../shared/pageNotifications.ts";
import type { AppWindow } from "./AppWindow.ts";

type Listener = (event: PageNotificationEvent, detail: string) => void;

/** System notifications. A window's page shows them, because the browser knows how to do that on each system. */
export class WindowNotifications {
  readonly #window: AppWindow;
  readonly #listeners = new Map<number, Listener>();
  #nextId = 1;

  constructor(window: AppWindow) {
    this.#window = window;
    window.handle("notification:event", (id: number, event: PageNotificationEvent, detail: string) => {
      this.#listeners.get(id)?.(event, detail);
    });
  }

  /**
   * Shows a notification and reports its events to `listener`. The returned function ends the reports, but the
   * notification stays.
   */
  show(notification: Omit<PageNotification, "id">, listener: Listener): () => void {
    const id = this.#nextId++;
    this.#listeners.set(id, listener);
    this.#window.send("notification:show", { id, ...notification });
    return () => {
      this.#listeners.delete(id);
    };
  }
}

import type { PageNotification, PageNotificationEvent } from "../../shared/pageNotifications.ts";
import type { AppWindow } from "./AppWindow.ts";

type Listener = (event: PageNotificationEvent, detail: string) => void;

/** Notifications of the system, shown by a window's page: the browser knows each system's way. */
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

  /** The returned function stops listening; the notification stays. */
  show(notification: Omit<PageNotification, "id">, listener: Listener): () => void {
    const id = this.#nextId++;
    this.#listeners.set(id, listener);
    this.#window.send("notification:show", { id, ...notification });
    return () => {
      this.#listeners.delete(id);
    };
  }
}

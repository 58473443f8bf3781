import { readFileSync } from "node:fs";
import { setTimeout as delay } from "node:timers/promises";
import type { AppWindow } from "../../desktop/window/AppWindow.ts";
import { WindowNotifications } from "../../desktop/window/WindowNotifications.ts";
import type { NotificationPermission, NotificationResult } from "../../shared/api/notifications.ts";
import { messageOf } from "../api/ApiFailure.ts";
import { log } from "../log.ts";
import { SynchronousAtomicJsonFileWriter } from "../storage/jsonFileWriters.ts";
import { mainT } from "./mainT.ts";

interface NotificationRequest {
  title: string;
  body: string;
  silent?: boolean;
  onlyWhenMinimized?: boolean;
  /** The conversation that opens when the user clicks on the notification. */
  conversationId?: string | undefined;
}

/** How long a click on a notification still brings the window back. */
const CLICK_LIMIT_MS = 10 * 60 * 1000;

/** Without an error within this time, a notification counts as shown: some systems never confirm that they show one. */
const SHOW_LIMIT_MS = 2000;

/** Shows desktop notifications for the whole host, and remembers whether the system allows them. */
export class NativeNotificationService {
  readonly #window: AppWindow | undefined;
  readonly #notifications: WindowNotifications | undefined;
  readonly #openConversation: (id: string) => void;
  readonly #stateFile: SynchronousAtomicJsonFileWriter;
  #permissionState: NotificationPermission["status"];

  constructor(stateFilePath: string, window: AppWindow | undefined, openConversation: (id: string) => void) {
    this.#window = window;
    this.#openConversation = openConversation;
    this.#notifications = window && new WindowNotifications(window);
    this.#stateFile = new SynchronousAtomicJsonFileWriter(stateFilePath, { indentation: 0 });
    this.#permissionState = readPermissionState(stateFilePath);
  }

  getPermissionStatus(): NotificationPermission["status"] {
    return this.#permissionState;
  }

  /** If it isn't known yet whether the system allows notifications, sends a silent one to find out. */
  async requestPermission(): Promise<NotificationPermission["status"]> {
    if (this.#permissionState === "unknown") {
      await this.send({ title: "TavoAgent", body: mainT().notificationPermissionBody, silent: true });
    }
    return this.#permissionState;
  }

  /** Never fails: the result says what happened. */
  async send(request: NotificationRequest): Promise<NotificationResult> {
    try {
      if (request.onlyWhenMinimized && !(await this.#window?.isMinimized())) {
        return { shown: false, reason: "window-active" };
      }
      if (!this.#notifications || !this.#window?.state)
        return { shown: false, reason: "runtime-unavailable" };
      return await this.#show(this.#notifications, request);
    } catch (error) {
      return { shown: false, reason: "show-failed", error: messageOf(error) };
    }
  }

  #show(
    notifications: WindowNotifications,
    { title, body, silent = false, conversationId }: NotificationRequest,
  ): Promise<NotificationResult> {
    const result = Promise.withResolvers<NotificationResult>();
    const notification = {
      title: title.trim() || "TavoAgent",
      body: body.trim() || mainT().notificationDefaultBody,
      silent,
    };
    const release = notifications.show(notification, (event, detail) => {
      if (event === "show") {
        this.#setPermissionState("granted");
        result.resolve({ shown: true });
        return;
      }
      release();
      if (event === "click") {
        void this.#window?.show();
        if (conversationId) this.#openConversation(conversationId);
      }
      if (event === "denied") {
        this.#setPermissionState("denied");
        log(
          "notification",
          "The system does not let TavoAgent show notifications; its settings can change that.",
        );
      }
      if (event === "error") log("notification", "Native delivery failed:", detail);
      result.resolve({ shown: false, reason: "show-failed", error: detail });
    });
    setTimeout(release, CLICK_LIMIT_MS).unref();
    return Promise.race([
      result.promise,
      delay<NotificationResult>(SHOW_LIMIT_MS, { shown: true }, { ref: false }),
    ]);
  }

  #setPermissionState(status: "granted" | "denied"): void {
    if (this.#permissionState === status) return;
    this.#permissionState = status;
    try {
      this.#stateFile.write({ status });
    } catch (error) {
      log("notification", "Failed to persist permission state:", error);
    }
  }
}

function readPermissionState(path: string): NotificationPermission["status"] {
  try {
    const { status } = JSON.parse(readFileSync(path, "utf8")) as Partial<NotificationPermission>;
    if (status === "granted" || status === "denied") return status;
  } catch {
    // Nothing is stored until the system has first allowed or refused notifications.
  }
  return "unknown";
}

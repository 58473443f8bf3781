/*
 * Lets API clients query and control the main window. The routes are registered even if the host
 * has no window: the query then answers with fixed values, while the routes that act on the window
 * fail as unavailable.
 */
import type { FastifyInstance } from "fastify";
import type { AppWindow } from "../../desktop/window/AppWindow.ts";
import * as windowApi from "../../shared/api/window.ts";
import { unavailable } from "../api/ApiFailure.ts";
import { handle } from "../api/handle.ts";

const done = { ok: true } as const;

export function windowRoutes(window: AppWindow | undefined) {
  return (api: FastifyInstance): void => {
    handle(api, windowApi.windowInfo, async () => {
      if (!window) {
        return {
          isFocused: true,
          isMaximized: false,
          position: { x: 0, y: 0 },
          size: { width: 0, height: 0 },
        };
      }
      const { x, y, width, height } = await window.bounds();
      return {
        isFocused: window.state?.focused ?? false,
        isMaximized: await window.isMaximized(),
        position: { x, y },
        size: { width, height },
      };
    });
    // Wraps work into a route handler, so that a missing window fails the single request and not
    // the registration. The result of the work is dropped in favour of `done`.
    const onWindow = (work: (window: AppWindow) => Promise<unknown>) => async () => {
      if (!window) throw unavailable("The window");
      await work(window);
      return done;
    };
    handle(
      api,
      windowApi.showWindow,
      onWindow((shown) => shown.show()),
    );
    handle(
      api,
      windowApi.hideWindow,
      onWindow((hidden) => hidden.hide()),
    );
    handle(
      api,
      windowApi.maximizeWindow,
      onWindow((maximized) => maximized.maximize()),
    );
    // `JSON.stringify` makes the title a string literal, so quotes or backslashes in it remain
    // text and do not become part of the script.
    handle(api, windowApi.setWindowTitle, ({ title }) =>
      onWindow((titled) => titled.evaluate(`document.title = ${JSON.stringify(String(title ?? ""))}`))(),
    );
    handle(api, windowApi.setWindowBounds, ({ x, y, width, height }) => {
      // Rounds finite numbers and turns everything else into undefined: 10.6 becomes 11, but the
      // string "10" is not converted.
      const number = (value: unknown) => (Number.isFinite(value) ? Math.round(value as number) : undefined);
      const bounds = { x: number(x), y: number(y), width: number(width), height: number(height) };
      return onWindow((moved) => moved.setBounds(bounds))();
    });
  };
}

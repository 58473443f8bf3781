import type { AppWindow } from "../../desktop/window/AppWindow.ts";
import { eventRoutes } from "../api/eventRoutes.ts";
import type { HostDomain } from "../api/HostDomain.ts";
import { healthRoutes } from "../api/healthRoutes.ts";
import { RealtimeEventService } from "../api/RealtimeEventService.ts";
import type { TokenCheck } from "../api/requestChecks.ts";
import { createSystem } from "../system/createSystem.ts";
import { windowRoutes } from "../window/windowRoutes.ts";
import type { Build } from "./build.ts";

export interface HostContext {
  dataDirectory: string;
  build: Build;
  isToken: TokenCheck;
  /** Nothing when the host runs without a window. */
  window: AppWindow | undefined;
}

/** Makes every service once and hands them to each other. */
export async function createServices(context: HostContext): Promise<HostDomain[]> {
  const { isToken, window } = context;
  const events = new RealtimeEventService();
  const system = createSystem(context);
  return [
    { routes: healthRoutes },
    { routes: eventRoutes(events, isToken) },
    { routes: windowRoutes(window) },
    system,
  ];
}

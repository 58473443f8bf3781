import type { AppWindow } from "../../desktop/window/AppWindow.ts";
import { eventRoutes } from "../api/eventRoutes.ts";
import type { HostDomain } from "../api/HostDomain.ts";
import { healthRoutes } from "../api/healthRoutes.ts";
import { RealtimeEventService } from "../api/RealtimeEventService.ts";
import type { TokenCheck } from "../api/requestChecks.ts";
import { windowRoutes } from "../window/windowRoutes.ts";

export interface HostContext {
  dataDirectory: string;
  isToken: TokenCheck;
  /** Nothing when the host runs without a window. */
  window: AppWindow | undefined;
}

/** Makes every service once and hands them to each other. */
export async function createServices({ isToken, window }: HostContext): Promise<HostDomain[]> {
  const events = new RealtimeEventService();
  return [
    { routes: healthRoutes },
    { routes: eventRoutes(events, isToken) },
    { routes: windowRoutes(window) },
  ];
}

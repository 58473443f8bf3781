/*
 * Registers a handler for each call that the page can make, then follows the window's state to
 * send the page what has changed. The handlers pass work on to the given services or read the
 * window's latest state when they are called.
 */
import type { AppWindow } from "../../desktop/window/AppWindow.ts";
import type { ProjectRegistryItem } from "../../shared/api/projects.ts";
import type { FirewallRepairResult, RuntimeConfiguration, Theme } from "../../shared/bridge.ts";

interface BridgeServices {
  configuration: RuntimeConfiguration;
  projects: {
    list(): Promise<ProjectRegistryItem[]>;
    replace(projects: unknown): Promise<ProjectRegistryItem[]>;
  };
  hasTray: () => Promise<boolean>;
  repairFirewall: () => Promise<FirewallRepairResult>;
  quit: () => void;
}

/** Answers the calls of the main window's bridge, and tells its page what happens to the window. */
export function connectWindowBridge(
  window: AppWindow,
  { configuration, projects, hasTray, repairFirewall, quit }: BridgeServices,
): void {
  // A state that is not known yet counts as light.
  const systemTheme = (): Theme => (window.state?.dark ? "dark" : "light");

  window.handle("get:config", () => configuration);
  window.handle("window:has-tray", hasTray);
  window.handle("window:is-full-screen", () => window.state?.fullScreen ?? false);
  window.handle("window:get-system-theme", systemTheme);
  window.handle("project-registry:list", () => projects.list());
  window.handle("project-registry:replace", (list) => projects.replace(list));
  window.handle("backend:app-exit", () => {
    quit();
    return { ok: true };
  });
  window.handle("backend:window-hide", async () => {
    await window.hide();
    return { ok: true };
  });
  window.handle("backend:repair-firewall", repairFirewall);
  window.handle("backend:open-firewall-settings", async () => {
    const { openTarget } = await import("../../desktop/system/openTarget.ts");
    // Not awaited: the page gets its answer at once, and a failure to open the settings stays
    // without effect.
    openTarget("ms-settings:windowsdefender").catch(() => {});
    return { ok: true };
  });

  // May be undefined. Then the first change only sets the basis for comparison and sends nothing.
  // Later, a change from light to dark with the same `fullScreen` sends the theme message alone.
  let before = window.state;
  window.stateChanged.on((state) => {
    if (before && before.fullScreen !== state.fullScreen) {
      window.send("window:full-screen-changed", state.fullScreen);
    }
    if (before && before.dark !== state.dark) window.send("window:system-theme-changed", systemTheme());
    before = state;
  });
}

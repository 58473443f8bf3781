import { showErrorBox } from "../../desktop/system/errorBox.ts";
import type { Tray } from "../../desktop/system/tray/Tray.ts";
import type { AppWindow } from "../../desktop/window/AppWindow.ts";
import { API_PREFIX } from "../../shared/api/route.ts";
import { PAGE_ORIGIN } from "../../shared/pages.ts";
import type { HostDomain } from "../api/HostDomain.ts";
import { LocalPort } from "../api/LocalPort.ts";
import { readBuild } from "../build.ts";
import { keepLog, log } from "../log.ts";
import { watchStandstills } from "../standstills.ts";
import { UserDataPathPolicy } from "../storage/UserDataPathPolicy.ts";
import { mainT } from "../system/mainT.ts";
import { AppLifecycle } from "./AppLifecycle.ts";
import { followTimeZone } from "./followTimeZone.ts";
import { createMainWindow, flushPage } from "./mainWindow.ts";
import { readAcpPort, readStartOptions, type StartOptions } from "./startOptions.ts";
import { surviveFailures } from "./surviveFailures.ts";

const HOST = "127.0.0.1";

export async function startApplication(): Promise<void> {
  const build = readBuild();
  const acpPort = readAcpPort(process.argv.slice(2));
  const options = readStartOptions(process.argv.slice(2), build.installed && !build.forTests, build.pages);
  if (acpPort !== undefined)
    return (await import("./headless.ts")).startHeadless(acpPort, { ...build, pages: options.pages });
  // The port is taken before anything is opened or written: a second copy of the program must not touch files that the
  // first one uses.
  let port: LocalPort | undefined;
  try {
    port = await LocalPort.take(options.apiPort, HOST);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "EADDRINUSE") return refuseSecondStart(options);
    if (options.window === "none" || options.window === "web") throw error;
    log("http-server", "Failed to start HTTP server:", error);
    const reason = `${mainT().portFailed} (${(error as Error).message})`;
    void showErrorBox("TavoAgent", reason, options.window === "visible");
  }
  await run(port, options, build);
}

/**
 * Has the copy that is already running show itself, and exits. If that copy was just quitting, this one starts in its
 * place.
 */
async function refuseSecondStart({ apiPort, window }: StartOptions): Promise<void> {
  const { askRunningCopy } = await import("./secondStart.ts");
  const running = await askRunningCopy(apiPort, new UserDataPathPolicy().resolve());
  log("http-server", `Port ${apiPort} is already in use (${running}).`);
  if (running === "ended") return startApplication();
  // With `--window=none` the caller wanted an API of his own. The running copy has the port, so this counts as a
  // failure.
  if (running === "shown") process.exit(window === "none" ? 1 : 0);
  const t = mainT();
  const isVisible = window === "visible";
  if (running === "hidden") await showErrorBox(t.alreadyRunning, t.alreadyRunningBody, isVisible);
  else await showErrorBox("TavoAgent", t.portTaken.replace("{port}", String(apiPort)), isVisible);
  process.exit(window === "none" || window === "web" ? 1 : 0);
}

/** Without a port only the window opens, and its page says that it cannot reach the local service. */
async function run(
  port: LocalPort | undefined,
  options: StartOptions,
  build: ReturnType<typeof readBuild>,
): Promise<void> {
  let window: AppWindow | undefined;
  let domains: HostDomain[] = [];
  let tray: Promise<Tray | undefined> = Promise.resolve(undefined);
  const lifecycle = new AppLifecycle([
    // The `race` gives undefined for a tray icon that is still opening. That one ends with the process.
    async () => Promise.all([window && flushPage(window), (await Promise.race([tray, undefined]))?.close()]),
    () => window?.close(),
    () => Promise.all(domains.map((domain) => domain.stop?.())),
    () => Promise.all(domains.map((domain) => domain.close?.())),
    () => port?.release(),
  ]);
  const quit = () => void lifecycle.requestAppQuit();
  for (const signal of ["SIGTERM", "SIGINT", "SIGHUP"] as const) process.on(signal, quit);
  // The program that started this one, and listens to its messages, has ended.
  process.on("disconnect", quit);
  surviveFailures();
  const paths = new UserDataPathPolicy();
  paths.makeFolders();
  keepLog(paths.resolve());
  log("TavoAgent", `Version ${build.version} (${build.commit ?? "from its sources"}) on ${process.platform}`);

  const apiPort = port?.number ?? options.apiPort;
  const webMode = options.window === "web";
  if (options.window !== "none" && !webMode) {
    try {
      const { services } = build;
      window = createMainWindow({
        options,
        dataDirectory: paths.resolve(),
        material: "solid",
        services,
        apiPort,
      });
    } catch (error) {
      await showErrorBox("TavoAgent", (error as Error).message, options.window === "visible");
      process.exit(1);
    }
    window.closeRequested.on(() => void window?.hide());
    window.lost.on(async (error: NodeJS.ErrnoException) => {
      const { diskFull, windowFailed } = mainT();
      const reason = error.code === "ENOSPC" ? diskFull : `${windowFailed} (${error.message})`;
      await showErrorBox("TavoAgent", reason, options.window === "visible");
      await lifecycle.requestAppQuit(1);
    });
  }
  followTimeZone(window);

  // The browser takes longest to start, so it goes first, and whatever this file imports statically delays it. The page
  // loads while the services start; its first requests wait at the port.
  const bridgeConnected = Promise.withResolvers<void>();
  void window?.open(bridgeConnected.promise);
  if (window) tray = showTray(window, build.resources, quit);

  const { createHostContext } = await import("./hostContext.ts");
  const apiBase = `http://${HOST}:${apiPort}${API_PREFIX}`;
  const hasTray = async () => (await tray)?.visible ?? false;
  const { context, configuration } = createHostContext({
    build,
    port,
    debugPort: options.windowDebugPort,
    paths,
    apiBase,
    pagesFolder: options.pages,
    window,
    webMode,
    hasTray,
    quit,
    isQuitting: () => lifecycle.isQuitting,
  });
  bridgeConnected.resolve();

  if (port) {
    try {
      domains = webMode
        ? await (await import("./webMode.ts")).startWebMode(port, context, configuration)
        : await (await import("./startApi.ts")).startApi(port, [PAGE_ORIGIN], context, async () => {
            if (!window) throw new Error("There is no window");
            await window.show();
          });
      watchStandstills();
      log("http-server", `Listening on ${HOST}:${port.number}`);
      process.send?.({ type: "listening", apiBase, apiToken: configuration.apiToken });
      for (const domain of domains) setImmediate(async () => domain.start?.());
    } catch (error) {
      log("TavoAgent", "Failed to start HTTP server:", error);
      await port.release();
      // With a window, the page tells the user that the API is missing. Without one, nobody would learn of it.
      if (!window) await lifecycle.requestAppQuit(1);
    }
  }
}

/** Waits until the page is ready, since loading what the system's tray needs would delay it. */
async function showTray(window: AppWindow, resources: string, quit: () => void): Promise<Tray | undefined> {
  try {
    await window.ready();
  } catch {
    return undefined;
  }
  const { openAppTray } = await import("../system/appTray.ts");
  return openAppTray(window, resources, quit);
}

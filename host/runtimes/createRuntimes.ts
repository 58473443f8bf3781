/*
 * Offers the runtimes to the rest of the host while putting off the loading of their modules until
 * a method is called. Each returned method awaits `opened` itself, so commands and environments
 * can be requested before `start`. Only `start` goes on to change the search path and look for a
 * shell.
 */
import type { RuntimeSettings } from "../../runtime/resources/RuntimeSettings.ts";
import { once } from "../../shared/once.ts";
import { PYTHON_PROGRESS } from "../../shared/pythonProgress.ts";
import type { HostDomain } from "../api/HostDomain.ts";
import type { RealtimeEventService } from "../api/RealtimeEventService.ts";
import type { Build } from "../build.ts";
import type { RuntimeCommands } from "./RuntimeCommands.ts";

interface RuntimesContext {
  build: Build;
  dataDirectory: string;
  events: RealtimeEventService;
  agentSettings: RuntimeSettings;
  hasDesktop: boolean;
}

export interface RuntimesDomain
  extends HostDomain,
    Pick<RuntimeCommands, "getPreinstallEnv" | "resolvePreinstallCommandWithArgs"> {}

/** Node, Python and Git for the processes that the agent starts, on a computer that has none of them. */
export function createRuntimes(context: RuntimesContext): RuntimesDomain {
  const { build, dataDirectory, events, agentSettings, hasDesktop } = context;
  // `env` is `process.env` itself, not a copy: what `initRuntimeShellPath` assigns to it takes
  // effect in the host process.
  const opened = once(async () =>
    (await import("./openRuntimes.ts")).openRuntimes({
      build,
      dataDirectory,
      machine: { platform: process.platform, arch: process.arch, env: process.env },
      ask: hasDesktop
        ? async (question) => (await import("../../desktop/system/questionBox.ts")).askQuestion(question)
        : undefined,
      publish: (progress) => events.publish(PYTHON_PROGRESS, progress),
    }),
  );
  return {
    start: async () =>
      (await import("./shellDiscovery.ts")).initRuntimeShellPath(await opened(), agentSettings),
    // If `base` is undefined, the default of the method called here applies, which is the
    // machine's environment.
    getPreinstallEnv: async (base) => (await opened()).commands.getPreinstallEnv(base),
    resolvePreinstallCommandWithArgs: async (command, args) =>
      (await opened()).commands.resolvePreinstallCommandWithArgs(command, args),
  };
}

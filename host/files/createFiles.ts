/*
 * Joins the file routes, the preview routes and the file commands into one domain of the host. The
 * routes and the shutdown share one watch service: it publishes what it sees as `fs:change`, and
 * `stop` closes its watches.
 */
import type { HostDomain } from "../api/HostDomain.ts";
import type { RealtimeEventService } from "../api/RealtimeEventService.ts";
import { FileWatchService } from "./FileWatchService.ts";
import { fileCommands } from "./fileCommands.ts";
import { fileRoutes } from "./fileRoutes.ts";
import { type PreviewChecks, previewRoutes } from "./previewRoutes.ts";

export function createFiles(
  events: RealtimeEventService,
  checks: PreviewChecks,
  formerFiles: string,
): HostDomain {
  const watches = new FileWatchService((event) => events.publish("fs:change", event));
  const [files, previews] = [fileRoutes(watches, formerFiles), previewRoutes(checks)];
  return {
    routes: (api) => {
      files(api);
      previews(api);
    },
    commands: fileCommands,
    stop: () => watches.closeAll(),
  };
}

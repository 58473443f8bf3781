import type { HostDomain } from "../api/HostDomain.ts";
import type { RealtimeEventService } from "../api/RealtimeEventService.ts";
import type { TokenCheck } from "../api/requestChecks.ts";
import { FileWatchService } from "./FileWatchService.ts";
import { fileCommands } from "./fileCommands.ts";
import { fileRoutes } from "./fileRoutes.ts";
import { previewRoutes } from "./previewRoutes.ts";

export function createFiles(events: RealtimeEventService, isToken: TokenCheck): HostDomain {
  const watches = new FileWatchService((event) => events.publish("fs:change", event));
  const [files, previews] = [fileRoutes(watches), previewRoutes(isToken)];
  return {
    routes: (api) => {
      files(api);
      previews(api);
    },
    commands: fileCommands,
    stop: () => watches.closeAll(),
  };
}

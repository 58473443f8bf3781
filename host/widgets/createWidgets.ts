import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { BASE_STYLES, WIDGET_FRAME_PATH } from "../../shared/widgetFrame.ts";
import { WIDGET_POLICY } from "../../shared/widgetPolicy.ts";
import type { HostDomain } from "../api/HostDomain.ts";

/** Serves the page that receives a widget. A document inside the main page would inherit its policy and run no script. */
export function createWidgets({ pagesFolder }: { pagesFolder: string }): HostDomain {
  return {
    routes: (api) =>
      void api.get(WIDGET_FRAME_PATH, async (_request, reply) => {
        const receiver = await readFile(join(pagesFolder, "widgetReceiver.js"), "utf8");
        return (
          reply
            // With the sandbox it has no origin, whoever may frame it.
            .header("Content-Security-Policy", [WIDGET_POLICY, "sandbox allow-scripts"])
            .type("text/html; charset=utf-8")
            .send(
              `<!doctype html><html><head><meta charset="utf-8"><style>${BASE_STYLES}</style><script>${receiver}</script></head><body></body></html>`,
            )
        );
      }),
  };
}

import { randomBytes } from "node:crypto";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { MAIL_FRAME_PATH } from "../../shared/mailFrame.ts";
import { BASE_STYLES, WIDGET_FRAME_PATH } from "../../shared/widgetFrame.ts";
import { WIDGET_POLICY } from "../../shared/widgetPolicy.ts";
import type { HostDomain } from "../api/HostDomain.ts";

/**
 * Serves the pages that receive a widget or a mail. A document inside the main page would inherit its policy, and could
 * hold up its process.
 */
export function createWidgets({ pagesFolder }: { pagesFolder: string }): HostDomain {
  const read = (script: string) => readFile(join(pagesFolder, script), "utf8");
  return {
    routes: (api) => {
      api.get(WIDGET_FRAME_PATH, async (_request, reply) => {
        const receiver = await read("widgetReceiver.js");
        return (
          reply
            // With the sandbox it has no origin, whoever may frame it.
            .header("Content-Security-Policy", [WIDGET_POLICY, "sandbox allow-scripts"])
            .type("text/html; charset=utf-8")
            .send(
              `<!doctype html><html><head><meta charset="utf-8"><style>${BASE_STYLES}</style><script>${receiver}</script></head><body></body></html>`,
            )
        );
      });
      api.get(MAIL_FRAME_PATH, async (_request, reply) => {
        const receiver = await read("mailReceiver.js");
        // The one script that runs; the page's own policy would let a stranger's mail reach this computer's servers.
        const nonce = randomBytes(16).toString("base64");
        const policy = `default-src 'none'; img-src https: data:; style-src 'unsafe-inline'; script-src 'nonce-${nonce}'; sandbox allow-scripts`;
        return reply
          .header("Content-Security-Policy", policy)
          .type("text/html; charset=utf-8")
          .send(`<!doctype html><meta charset="utf-8"><script nonce="${nonce}">${receiver}</script>`);
      });
    },
  };
}

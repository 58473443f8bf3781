import { randomBytes } from "node:crypto";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { MAIL_FRAME_PATH } from "../../shared/mailFrame.ts";
import { BASE_STYLES, WIDGET_FRAME_PATH } from "../../shared/widgetFrame.ts";
import { WIDGET_POLICY } from "../../shared/widgetPolicy.ts";
import type { HostDomain } from "../api/HostDomain.ts";

/**
 * Serves the documents in which pages show a widget or a mail. If the main page made such a document itself, it would
 * inherit the page's content security policy, and could block the page's process.
 */
export function createWidgets({ pagesFolder }: { pagesFolder: string }): HostDomain {
  const read = (script: string) => readFile(join(pagesFolder, script), "utf8");
  return {
    routes: (api) => {
      api.get(WIDGET_FRAME_PATH, async (_request, reply) => {
        const receiver = await read("widgetReceiver.js");
        return (
          reply
            // `sandbox` takes away the document's origin. So the widget's scripts can't reach into the page that shows
            // it, whichever that is.
            .header("Content-Security-Policy", [WIDGET_POLICY, "sandbox allow-scripts"])
            .type("text/html; charset=utf-8")
            .send(
              `<!doctype html><html><head><meta charset="utf-8"><style>${BASE_STYLES}</style><script>${receiver}</script></head><body></body></html>`,
            )
        );
      });
      api.get(MAIL_FRAME_PATH, async (_request, reply) => {
        const receiver = await read("mailReceiver.js");
        // Only the script with this nonce runs, and none from the mail. The document has a security policy of its own:
        // that of the main page would let a stranger's mail reach servers on this computer.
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

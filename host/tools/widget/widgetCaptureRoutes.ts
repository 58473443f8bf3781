/*
 * Serves the request for a picture of an HTML widget: it checks the input, has the widget captured
 * on a desktop page and turns each kind of failure into its own API error.
 */
import type { FastifyInstance } from "fastify";
import type { Views } from "../../../desktop/views/View.ts";
import { captureWidget } from "../../../shared/api/widgetCapture.ts";
import { ApiFailure, failingAs } from "../../api/ApiFailure.ts";
import { handle } from "../../api/handle.ts";

/** `views` is absent when the host runs without a window. */
export function widgetCaptureRoutes(views: (() => Promise<Views>) | undefined) {
  return (api: FastifyInstance): void => {
    handle(api, captureWidget, async ({ html, width }) => {
      if (!views) throw new ApiFailure("UNSUPPORTED", "本地截图仅桌面端可用", 501);
      if (typeof html !== "string" || !html.trim())
        throw new ApiFailure("INVALID_PARAMS", "html is required");
      const picture = await failingAs("CAPTURE_ERROR", async () => {
        // Loaded only when a capture is requested, so a host without a window never loads this
        // module.
        const { captureHtmlWidget } = await import("./captureHtmlWidget.ts");
        return captureHtmlWidget(await views(), {
          html,
          width: typeof width === "number" ? width : undefined,
        });
      });
      // No picture means that the widget was too large or that the capture came back empty.
      if (!picture) throw new ApiFailure("CAPTURE_FAILED", "截图失败", 500);
      return picture;
    });
  };
}

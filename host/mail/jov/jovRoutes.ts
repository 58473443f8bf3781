import type { FastifyInstance } from "fastify";
import { readJovSettings, requestJov, saveJovSettings } from "../../../shared/api/jov.ts";
import { failingAs } from "../../api/ApiFailure.ts";
import { handle } from "../../api/handle.ts";
import type { JovSettingsFile } from "./JovSettingsFile.ts";

const FAILURE = "JOV_MAIL_ERROR";

interface JovContext {
  baseUrl: string | undefined;
  fetch: typeof fetch;
  settings: JovSettingsFile;
}

export function registerJovMailRoutes(api: FastifyInstance, { baseUrl, fetch, settings }: JovContext): void {
  handle(api, requestJov, async (request) => {
    const { JovMailOperationDispatcher } = await import("./JovMailOperationDispatcher.ts");
    return failingAs(FAILURE, () => new JovMailOperationDispatcher(baseUrl, fetch).execute(request), 502);
  });
  handle(api, readJovSettings, () => failingAs(FAILURE, () => settings.getJovSettings()));
  handle(api, saveJovSettings, (input) =>
    failingAs(FAILURE, () => settings.setJovDefaultReplyEmail(input.default_reply_email)),
  );
}

import type { FastifyInstance } from "fastify";
import { ApiFailure } from "./ApiFailure.ts";

/** JSON and forms; any other body, or none, reaches its route as an empty object. */
export function addBodyParsers(app: FastifyInstance): void {
  app.removeAllContentTypeParsers();
  app.addContentTypeParser("application/json", { parseAs: "string" }, (_request, text, done) => {
    const body = parseJson(text as string);
    if (typeof body === "object" && body !== null) done(null, body);
    else done(new ApiFailure("INVALID_JSON", "The body must be a JSON object or list"));
  });
  app.addContentTypeParser(
    "application/x-www-form-urlencoded",
    { parseAs: "string" },
    // Forms are rare, and their parser is slow to load.
    async (_request: unknown, text: string) => (await import("qs")).parse(text),
  );
  app.addContentTypeParser("*", (_request, payload, done) => {
    payload.resume();
    payload.on("end", () => done(null, {}));
  });
}

function parseJson(text: string): unknown {
  if (text === "") return {};
  try {
    return JSON.parse(text);
  } catch {
    // The parser's error is dropped: its message quotes the body, which may hold a secret.
    return undefined;
  }
}

import { type FastifyInstance, fastify } from "fastify";
import { parse as parseForm } from "qs";
import { API_PREFIX } from "../../shared/api/route.ts";
import { ApiFailure } from "./ApiFailure.ts";
import { apiErrorMiddleware, error } from "./envelope.ts";
import type { LocalPort } from "./LocalPort.ts";
import { allowOrigin, isLoopbackHost, needsToken, type TokenCheck } from "./requestChecks.ts";

const BODY_LIMIT = 50 * 1024 * 1024;

export interface HttpServerOptions {
  port: LocalPort;
  isToken: TokenCheck;
  /** Origins of the application's own pages. */
  pageOrigins: string[];
  /** Each adds the routes of one domain, below the API's prefix. */
  routes: ((api: FastifyInstance) => void)[];
}

/** Builds the API and answers the requests that have been waiting for it. */
export async function startHttpServer(options: HttpServerOptions): Promise<FastifyInstance> {
  const origins = new Set(options.pageOrigins);
  const app = fastify({
    bodyLimit: BODY_LIMIT,
    routerOptions: { maxParamLength: 4096 },
    frameworkErrors: (failure, _request, reply) => apiErrorMiddleware(failure, reply),
    serverFactory: (listener) => {
      options.port.serve(listener);
      return options.port.server;
    },
  });
  addBodyParsers(app);
  app.setErrorHandler((failure: Error, _request, reply) => apiErrorMiddleware(failure, reply));
  app.setNotFoundHandler((_request, reply) => error(reply, "NOT_FOUND", "Endpoint not found", 404));
  app.addHook("onRequest", (request, reply, next) => {
    if (!isLoopbackHost(request.headers.host)) {
      error(reply, "FORBIDDEN", "Unknown host name", 403);
      return;
    }
    if (allowOrigin(request, reply, origins)) return;
    const path = request.url.split("?", 1)[0] as string;
    if (needsToken(request.method, path) && !options.isToken(request.headers["x-tavoagent-token"])) {
      error(reply, "UNAUTHORIZED", "Invalid token", 401);
      return;
    }
    next();
  });
  for (const routes of options.routes) {
    app.register(async (api) => routes(api), { prefix: API_PREFIX });
  }
  await app.ready();
  return app;
}

function addBodyParsers(app: FastifyInstance): void {
  app.removeAllContentTypeParsers();
  app.addContentTypeParser("application/json", { parseAs: "string" }, (_request, text, done) => {
    if (text.length === 0) {
      done(null, {});
      return;
    }
    let body: unknown;
    try {
      body = JSON.parse(text as string);
    } catch (failure) {
      done(new ApiFailure("INVALID_JSON", (failure as Error).message));
      return;
    }
    if (typeof body === "object" && body !== null) done(null, body);
    else done(new ApiFailure("INVALID_JSON", "The body must be a JSON object or list"));
  });
  app.addContentTypeParser(
    "application/x-www-form-urlencoded",
    { parseAs: "string" },
    (_request, text, done) => done(null, parseForm(text as string)),
  );
  // Any other body, or none, reaches its route as an empty object.
  app.addContentTypeParser("*", (_request, payload, done) => {
    payload.resume();
    payload.on("end", () => done(null, {}));
  });
}

import type { IncomingMessage, RequestListener, ServerResponse } from "node:http";
import { type FastifyInstance, fastify } from "fastify";
import { API_PREFIX } from "../../shared/api/route.ts";
import { beginsNow } from "../standstills.ts";
import { addBodyParsers } from "./bodyParsers.ts";
import { apiErrorMiddleware, error } from "./envelope.ts";
import type { LocalPort } from "./LocalPort.ts";
import {
  allowOrigin,
  answerPreflight,
  headerToken,
  isLoopbackHost,
  isPreflight,
  needsToken,
  type TokenCheck,
} from "./requestChecks.ts";

const BODY_LIMIT = 50 * 1024 * 1024;

export interface HttpServerOptions {
  port: LocalPort;
  isToken: TokenCheck;
  /** Origins of the application's own pages. */
  pageOrigins: string[];
  /** Each adds the routes of one domain, below the API's prefix. */
  routes: ((api: FastifyInstance) => void)[];
  /** Gets every request first, and returns true if it answers the request. In web mode, this serves the pages. */
  servePages?: ((request: IncomingMessage, response: ServerResponse) => boolean) | undefined;
}

/** No route has a schema, and loading the usual compilers for them would hold up every start. */
const noSchemas = { buildValidator: noCompiler, buildSerializer: noCompiler };

function noCompiler(): never {
  throw new Error("Routes check their input themselves");
}

/** Builds the API and answers the requests that have been waiting for it. */
export async function startHttpServer(options: HttpServerOptions): Promise<FastifyInstance> {
  const { port } = options;
  const origins = new Set(options.pageOrigins);
  const listener = Promise.withResolvers<RequestListener>();
  const app = fastify({
    bodyLimit: BODY_LIMIT,
    exposeHeadRoutes: false,
    routerOptions: { maxParamLength: 4096 },
    schemaController: { compilersFactory: noSchemas },
    // Answers requests whose address the router cannot parse. No hook has run for them, so the page's origin is allowed
    // here: otherwise the browser would keep the error from the page.
    frameworkErrors: (failure, request, reply) => {
      allowOrigin(request, reply, origins);
      apiErrorMiddleware(failure, reply);
    },
    serverFactory: (answer) => {
      listener.resolve(answer);
      return port.server;
    },
  });
  addBodyParsers(app);
  app.setErrorHandler((failure: Error, _request, reply) => apiErrorMiddleware(failure, reply));
  app.setNotFoundHandler((_request, reply) => error(reply, "NOT_FOUND", "Endpoint not found", 404));
  app.addHook("onRequest", (request, reply, next) => {
    // Else the window's browser writes every answer to its disk cache, where it outlives what the user deletes.
    reply.raw.setHeader("Cache-Control", "no-store");
    if (!isLoopbackHost(request.headers.host)) {
      error(reply, "FORBIDDEN", "Unknown host name", 403);
    } else if (request.headers["service-worker"]) {
      // A previewed page could install a service worker, which would then read all pages that are previewed later.
      error(reply, "FORBIDDEN", "No service workers", 403);
    } else if (allowOrigin(request, reply, origins) && isPreflight(request)) {
      answerPreflight(request, reply);
    } else if (needsToken(request) && !options.isToken(headerToken(request))) {
      error(reply, "UNAUTHORIZED", "Invalid token", 401);
    } else {
      beginsNow(`${request.method} ${request.routeOptions.url}`);
      next();
    }
  });
  for (const routes of options.routes) {
    app.register(async (api) => routes(api), { prefix: API_PREFIX });
  }
  await app.ready();
  // Requests already wait at the port. They are answered only after `ready`: before that, the server has no routes, and
  // each request would fail.
  const answer = await listener.promise;
  port.serve((request, response) => options.servePages?.(request, response) || answer(request, response));
  return app;
}

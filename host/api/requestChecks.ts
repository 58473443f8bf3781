import { timingSafeEqual } from "node:crypto";
import type { FastifyReply, FastifyRequest } from "fastify";
import { CAPTCHA_FRAME_PATH } from "../../shared/api/account.ts";
import { API_PREFIX } from "../../shared/api/route.ts";
import { comeForward } from "../../shared/api/window.ts";
import { MAIL_FRAME_PATH } from "../../shared/mailFrame.ts";
import { WIDGET_FRAME_PATH } from "../../shared/widgetFrame.ts";

/**
 * Read-only routes that do without the general token check: they need no token, or check it themselves because
 * the page's own elements load them and cannot set a header.
 */
const openRoutes = new Set(
  [
    "/health",
    comeForward.path,
    "/events/stream",
    "/fs/preview/:fileName?",
    "/fs/html-preview/:sessionId/*",
    CAPTCHA_FRAME_PATH,
    WIDGET_FRAME_PATH,
    MAIL_FRAME_PATH,
  ].map((path) => API_PREFIX + path),
);

/** Asks by the route that the router found, not by the address, since one address can be spelled in many ways. */
export function needsToken({ method, routeOptions }: FastifyRequest): boolean {
  return method !== "GET" || !openRoutes.has(routeOptions.url ?? "");
}

export type TokenCheck = (token: unknown) => boolean;

export function createTokenCheck(token: string): TokenCheck {
  const expected = Buffer.from(token);
  return (given) => {
    if (typeof given !== "string") return false;
    const bytes = Buffer.from(given);
    return bytes.length === expected.length && timingSafeEqual(bytes, expected);
  };
}

export function headerToken(request: FastifyRequest): unknown {
  return request.headers["x-tavoagent-token"];
}

/** For routes that browsers load without our headers. A token in the address counts before one in the header. */
export function addressToken(request: FastifyRequest): unknown {
  return (request.query as { token?: unknown }).token ?? headerToken(request);
}

/**
 * Any web site can make its host name lead to this computer, and so send requests to the API. They name the site as
 * their host, and are refused.
 */
export function isLoopbackHost(host: string | undefined): boolean {
  const name = (host ?? "").replace(/:\d+$/, "").toLowerCase();
  return name === "127.0.0.1" || name === "localhost" || name === "[::1]" || name.endsWith(".localhost");
}

/** Lets the application's own pages read the answers, failures included. */
export function allowOrigin(request: FastifyRequest, reply: FastifyReply, origins: Set<string>): boolean {
  const { origin } = request.headers;
  if (origin === undefined || !origins.has(origin)) return false;
  reply.raw.setHeader("Access-Control-Allow-Origin", origin);
  reply.raw.setHeader("Access-Control-Allow-Credentials", "true");
  reply.raw.setHeader("Vary", "Origin");
  return true;
}

export function isPreflight({ method, headers }: FastifyRequest): boolean {
  return method === "OPTIONS" && headers["access-control-request-method"] !== undefined;
}

export function answerPreflight(request: FastifyRequest, reply: FastifyReply): void {
  reply
    .status(204)
    .headers({
      "Access-Control-Allow-Methods": "GET,HEAD,PUT,PATCH,POST,DELETE",
      "Access-Control-Allow-Headers": request.headers["access-control-request-headers"] ?? "",
      "Access-Control-Allow-Private-Network": "true",
      // Browsers ask permission for our token header. Without this age they would ask before every single call.
      "Access-Control-Max-Age": "7200",
    })
    .send();
}

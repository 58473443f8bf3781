import { createHash, timingSafeEqual } from "node:crypto";
import type { FastifyReply, FastifyRequest } from "fastify";
import { API_PREFIX } from "../../shared/api/route.ts";

const PREFIX = `${API_PREFIX}/`;

/** Routes that check the token themselves, or need none. */
const openRoutes = new Set([`${PREFIX}health`, `${PREFIX}events/stream`, `${PREFIX}fs/preview`]);
const HTML_PREVIEW = `${PREFIX}fs/html-preview/`;

export function needsToken(method: string, path: string): boolean {
  if (!path.startsWith(PREFIX)) return false;
  return method !== "GET" || !(openRoutes.has(path) || path.startsWith(HTML_PREVIEW));
}

export type TokenCheck = (token: unknown) => boolean;

export function createTokenCheck(token: string): TokenCheck {
  const digest = (text: string) => createHash("sha256").update(text).digest();
  const expected = digest(token);
  return (given) => typeof given === "string" && timingSafeEqual(digest(given), expected);
}

/**
 * Any web site can point a name of its own at this computer. Such a request arrives with the site's name as
 * its host and is none of ours.
 */
export function isLoopbackHost(host: string | undefined): boolean {
  const name = (host ?? "").replace(/:\d+$/, "").toLowerCase();
  return name === "127.0.0.1" || name === "localhost" || name === "[::1]" || name.endsWith(".localhost");
}

/** Lets the application's own pages read the answers; true when the request was a preflight and is answered. */
export function allowOrigin(request: FastifyRequest, reply: FastifyReply, origins: Set<string>): boolean {
  const { origin } = request.headers;
  if (origin === undefined || !origins.has(origin)) return false;
  reply.raw.setHeader("Access-Control-Allow-Origin", origin);
  reply.raw.setHeader("Access-Control-Allow-Credentials", "true");
  reply.raw.setHeader("Vary", "Origin");
  if (request.method !== "OPTIONS" || !request.headers["access-control-request-method"]) return false;
  reply
    .status(204)
    .headers({
      "Access-Control-Allow-Methods": "GET,HEAD,PUT,PATCH,POST,DELETE",
      "Access-Control-Allow-Headers": request.headers["access-control-request-headers"] ?? "",
      "Access-Control-Allow-Private-Network": "true",
      // Every call carries the token header, so without this each one would ask first.
      "Access-Control-Max-Age": "7200",
    })
    .send();
  return true;
}

import type { FastifyInstance } from "fastify";
import { emitEvent } from "../../shared/api/events.ts";
import { ApiFailure } from "./ApiFailure.ts";
import { handle } from "./handle.ts";
import { eventText, RealtimeEventService } from "./RealtimeEventService.ts";
import { addressToken, type TokenCheck } from "./requestChecks.ts";

const HEARTBEAT_MS = 25_000;
/** A page with this much unread has stopped reading: its stream is closed. Its client connects again on waking. */
const MAX_UNREAD_BYTES = 32 * 1024 * 1024;

export function eventRoutes(events: RealtimeEventService, isToken: TokenCheck) {
  return (api: FastifyInstance): void => {
    handle(api, emitEvent, ({ event, payload }) => {
      if (typeof event !== "string" || event === "") {
        throw new ApiFailure("INVALID_PARAMS", "event is required");
      }
      events.publish(event, payload);
      return { ok: true };
    });

    api.get("/events/stream", (request, reply) => {
      if (!isToken(addressToken(request))) {
        throw new ApiFailure("UNAUTHORIZED", "Invalid token", 401);
      }
      reply.hijack();
      const stream = reply.raw;
      // An event stream ends with its connection, so it needs no chunked encoding, which triples the cost of an event.
      stream.removeHeader("Transfer-Encoding");
      stream.writeHead(200, {
        "Content-Type": "text/event-stream; charset=utf-8",
        "Cache-Control": "no-cache, no-transform",
        Connection: "keep-alive",
        "X-Accel-Buffering": "no",
      });
      stream.write(eventText("ready", { ok: true }));

      const id = RealtimeEventService.newId();
      const heartbeat = setInterval(() => stream.write(": ping\n\n"), HEARTBEAT_MS);
      const stop = () => {
        clearInterval(heartbeat);
        events.remove(id);
      };
      events.add(id, {
        subscriptions: wantedEvents((request.query as { events?: unknown }).events),
        write: (text) => {
          // A closed response swallows what is written. This error makes the event service drop the subscriber.
          if (stream.destroyed) throw new Error("The stream has ended");
          if (stream.writableLength > MAX_UNREAD_BYTES) throw new Error("The page has stopped reading");
          stream.write(text);
        },
        onWriteError: () => stream.destroy(),
      });
      stream.on("close", stop);
      stream.on("error", stop);
    });
  };
}

function wantedEvents(events: unknown): Set<string> {
  const names = typeof events === "string" ? events.split(",").map((name) => name.trim()) : [];
  const wanted = new Set(names.filter((name) => name !== ""));
  return wanted.size > 0 ? wanted : new Set(["*"]);
}

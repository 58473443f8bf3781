import type { FastifyInstance } from "fastify";
import type { Commands } from "./CommandRegistry.ts";

/** What one domain of the host adds to the program. Its `create…` function returns this and its services. */
export interface HostDomain {
  routes?: (api: FastifyInstance) => void;
  commands?: Commands;
  /** Work in the background. It begins once the API answers, and nothing waits for it. */
  start?: () => unknown;
  /** Ends what the domain started. Runs when the program quits, after the page has saved. */
  stop?: () => unknown;
  /** Closes the domain's files, once all domains have stopped: until then any of them may write there. */
  close?: () => unknown;
}

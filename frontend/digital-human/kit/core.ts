/*
 * Makes the session class available to pages as a global variable.
 */
import type { MarlunGlobals } from "./contract.ts";
import { Session } from "./Session.ts";

(globalThis as MarlunGlobals).MarlunCore = { InteractiveSession: Session };

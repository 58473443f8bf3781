import { Signal } from "../../../shared/Signal.ts";

/** Asks for the voice panel. Emit it while a user's click is being handled: only then is full screen allowed. */
export const panelAsked = new Signal();

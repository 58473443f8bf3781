import { Signal } from "../../../shared/Signal.ts";

/**
 * Asks for the voice panel. Emit it while a click of the user is being handled: only then does the browser allow full
 * screen.
 */
export const panelAsked = new Signal();

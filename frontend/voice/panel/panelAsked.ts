import { Signal } from "../../../shared/Signal.ts";

/** Emit it within the user's click: only then the browser gives the whole screen. */
export const panelAsked = new Signal();

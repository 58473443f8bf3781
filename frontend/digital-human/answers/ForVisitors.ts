import { createContext } from "react";

/** Whether strangers read along: what the agent thinks, and why something fails, is the user's own business. */
export const ForVisitors = createContext(false);

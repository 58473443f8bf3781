import { createContext } from "react";

/** Whether strangers see the screen. They are not shown what the agent thinks, or why something has failed. */
export const ForVisitors = createContext(false);

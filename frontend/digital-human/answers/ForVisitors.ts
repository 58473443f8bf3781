import { createContext } from "react";

/**
 * Whether strangers see the screen. What the agent thinks and why something failed is then hidden, since it concerns
 * only the user.
 */
export const ForVisitors = createContext(false);

// These routes do nothing and always answer the same. They are kept for programs that start the host and call its API.
// The page itself stores the chat channels and sends messages to them.
import { type Done, type Nothing, route } from "./route.ts";

export const listImChannels = route<Nothing, never[]>("GET", "/im/channels");
export const addImChannel = route<Nothing, { id: string }>("POST", "/im/channels");
export const removeImChannel = route<{ id: string }, Done>("DELETE", "/im/channels/:id");
export const sendImMessage = route<Nothing, Done>("POST", "/im/send");
export const activateApp = route<Nothing, Done>("POST", "/computer/activate-app");

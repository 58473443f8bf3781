import { route } from "./route.ts";

export const invokeCommand = route<{ cmd: string; args?: Record<string, unknown> }, unknown>(
  "POST",
  "/invoke",
);

import { readClipboardText } from "../../../shared/api/system.ts";
import { callRoute } from "../api/localApi.ts";

/** Reads the system's clipboard through the host, for cases in which the browser does not let the page read it. */
export async function readText(): Promise<string> {
  return (await callRoute(readClipboardText, {})).text;
}

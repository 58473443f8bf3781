import { readClipboardText } from "../../../shared/api/system.ts";
import { callRoute } from "../api/localApi.ts";

/** The system's clipboard, for when the browser does not let the page read it. */
export async function readText(): Promise<string> {
  return (await callRoute(readClipboardText, {})).text;
}

import { readMachineId } from "../../../shared/api/system.ts";
import { callRoute } from "../../shell/api/localApi.ts";

let asked: Promise<string> | undefined;

/** Tells this computer from others; empty when the host does not say. It is asked once in the page's life. */
export function getMachineCode(): Promise<string> {
  asked ??= callRoute(readMachineId, {}).then(
    ({ machineId }) => machineId || "",
    () => "",
  );
  return asked;
}

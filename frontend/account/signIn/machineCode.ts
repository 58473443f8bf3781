import { readMachineId } from "../../../shared/api/system.ts";
import { callRoute } from "../../shell/api/localApi.ts";

let asked: Promise<string> | undefined;

/**
 * An id that tells this computer from others; empty when the host cannot give one. The host is asked once in the page's
 * life.
 */
export function getMachineCode(): Promise<string> {
  asked ??= callRoute(readMachineId, {}).then(
    ({ machineId }) => machineId || "",
    () => "",
  );
  return asked;
}

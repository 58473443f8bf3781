import { readMachineId } from "../../../shared/api/system.ts";
import { callRoute } from "../../shell/api/localApi.ts";

let asked: Promise<string> | undefined;

/** Identifies this computer; empty if the host gives no id. The host is asked only once. */
export function getMachineCode(): Promise<string> {
  asked ??= callRoute(readMachineId, {}).then(
    ({ machineId }) => machineId || "",
    () => "",
  );
  return asked;
}

import { generateId } from "../../shared/generateId.ts";

const KEY = "tavo_device_id";

/** A random id that tells this installation from others. It says nothing about the computer. */
export function getDeviceId(): string {
  const id = localStorage.getItem(KEY) || generateId();
  localStorage.setItem(KEY, id);
  return id;
}

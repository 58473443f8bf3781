import { generateId } from "../../shared/generateId.ts";

const KEY = "tavo_device_id";

/** Tells this installation from others, and nothing about the computer. */
export function getDeviceId(): string {
  const id = localStorage.getItem(KEY) || generateId();
  localStorage.setItem(KEY, id);
  return id;
}

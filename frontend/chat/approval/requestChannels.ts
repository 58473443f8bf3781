import { Signal } from "../../../shared/Signal.ts";
import type {
  PermissionCapability,
  PermissionDuration,
} from "../../conversations/workspace/permissionStore.ts";

export interface CommandConfirmationRequest {
  level: "warn" | "danger" | "block";
  command: string;
  reason?: string;
}

/** Holds one question to the user at most. Nothing asks through these yet: a run's approvals take their own way. */
class RequestChannel<Request> {
  readonly #changed = new Signal();
  readonly #pending: Request | undefined;

  readonly subscribe = (listener: () => void): (() => void) => this.#changed.on(listener);
  readonly getPending = (): Request | undefined => this.#pending;
}

const commands = new RequestChannel<CommandConfirmationRequest>();
const files = new RequestChannel<{ path: string }>();
const workspaces = new RequestChannel<{ suggestedPath?: string }>();

export const { subscribe: subscribeToCommandConfirmation, getPending: getPendingCommandConfirmation } =
  commands;
export const { subscribe: subscribeToFilePermission, getPending: getPendingFilePermission } = files;
export const { subscribe: subscribeToWorkspaceRequest, getPending: getPendingWorkspaceRequest } = workspaces;

// With no question there is nobody to hand these two answers to.

export function resolveFilePermission(
  _granted: boolean,
  _path?: string,
  _capabilities?: PermissionCapability[],
  _duration?: PermissionDuration,
): void {}

export function resolveWorkspaceRequest(_path: string | undefined): void {}

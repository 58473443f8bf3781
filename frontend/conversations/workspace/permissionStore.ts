import { create } from "zustand";
import { createJSONStorage, persist } from "zustand/middleware";
import { calculateExpiresAt, cleanupExpiredGrants } from "../../shell/permissionGrants.ts";
import { pageStorage } from "../storage/pageStorage.ts";
import { authorizeWorkspace, revokeWorkspace } from "./workspaceAuthorization.ts";
import { useWorkspaceStore } from "./workspaceStore.ts";

type PermissionCapability = "read" | "write" | "execute";
type PermissionDuration = "once" | "session" | "24h" | "always";

/** One folder that the user has allowed, with all below it. */
interface PermissionGrant {
  path: string;
  grantedAt: number;
  expiresAt: number | null;
  capabilities: PermissionCapability[];
  duration: PermissionDuration;
}

type Grants = Record<string, PermissionGrant>;

interface PermissionStore {
  /** Grants for "24h" and "always", by path. */
  persistedGrants: Grants;
  /** Grants for "once" and "session", by path. One of these hides a lasting grant for the same path. */
  sessionGrants: Grants;
  pendingRequest: { type: string; path?: string; resolve(granted: boolean): void } | null;
  requestPermission(type: string, path?: string): Promise<boolean>;
  /** Answers the open request. It does not record a grant; `grantPermission` does. */
  resolvePending(granted: boolean): void;
  grantPermission(path: string, capabilities: PermissionCapability[], duration: PermissionDuration): void;
  revokePermission(path: string): void;
  hasPermission(path: string, capability: PermissionCapability): boolean;
  clearSessionGrants(): void;
  cleanupExpired(): void;
}

export const usePermissionStore = create<PermissionStore>()(
  persist(
    (set, get) => ({
      persistedGrants: {},
      sessionGrants: {},
      pendingRequest: null,

      async requestPermission(type, path) {
        const capability = type === "workspace" ? "read" : type === "file-write" ? "write" : "execute";
        if (path && get().hasPermission(path, capability)) return true;
        get().resolvePending(false);
        return new Promise((resolve) => set({ pendingRequest: { type, path, resolve } }));
      },

      resolvePending(granted) {
        get().pendingRequest?.resolve(granted);
        set({ pendingRequest: null });
      },

      grantPermission(folder, capabilities, duration) {
        const path = normalized(folder);
        const expiresAt = calculateExpiresAt(duration) ?? null;
        const grant = { path, grantedAt: Date.now(), expiresAt, capabilities, duration };
        const place = duration === "always" || duration === "24h" ? "persistedGrants" : "sessionGrants";
        set({ [place]: { ...get()[place], [path]: grant } });
        register(path);
      },

      revokePermission(folder) {
        const path = normalized(folder);
        const without = ({ [path]: _, ...others }: Grants) => others;
        set({ persistedGrants: without(get().persistedGrants), sessionGrants: without(get().sessionGrants) });
        register(path);
      },

      hasPermission(path, capability) {
        const asked = `${normalized(path)}/`;
        return grantsInForce().some(
          (grant) => grant.capabilities.includes(capability) && asked.startsWith(`${grant.path}/`),
        );
      },

      clearSessionGrants: () => set({ sessionGrants: {} }),

      cleanupExpired() {
        const { persistedGrants } = get();
        set({ persistedGrants: cleanupExpiredGrants(persistedGrants) });
        for (const path of Object.keys(persistedGrants)) register(path);
      },
    }),
    {
      name: "tavo-permissions",
      version: 1,
      storage: createJSONStorage(() => pageStorage),
      partialize: ({ persistedGrants }) => ({ persistedGrants }),
    },
  ),
);

let expiryTimer: ReturnType<typeof setTimeout> | undefined;

/** Allows the folders again that the user granted before this start, each until its grant ends. */
export function startFolderGrants(): () => void {
  const { persistedGrants, cleanupExpired } = usePermissionStore.getState();
  if (Object.keys(persistedGrants).length > 0) cleanupExpired();
  return () => clearTimeout(expiryTimer);
}

function grantsInForce(): PermissionGrant[] {
  const { persistedGrants, sessionGrants } = usePermissionStore.getState();
  return Object.values({ ...cleanupExpiredGrants(persistedGrants), ...sessionGrants });
}

/** Makes the registry of workspaces allow in this folder what the user's grant allows now, and no more. */
function register(path: string): void {
  revokeWorkspace(path);
  const grant = grantsInForce().find((each) => each.path === path);
  if (grant)
    authorizeWorkspace(
      path,
      grant.capabilities.filter((capability) => capability !== "execute"),
    );
  // The open conversation's folder is always allowed, and `revokeWorkspace` may have just taken it out.
  const { currentPath } = useWorkspaceStore.getState();
  if (currentPath) authorizeWorkspace(currentPath);
  watchExpiry();
}

function watchExpiry(): void {
  const { persistedGrants, cleanupExpired } = usePermissionStore.getState();
  const next = Math.min(...Object.values(persistedGrants).map(({ expiresAt }) => expiresAt ?? Infinity));
  clearTimeout(expiryTimer);
  if (next < Infinity) expiryTimer = setTimeout(cleanupExpired, next - Date.now());
}

/**
 * Writes a path with single "/" and none at the end. ".." is resolved: "granted/../other" must not count as a path
 * inside "granted".
 */
function normalized(path: string): string {
  const [root = "", ...steps] = path.split(/[\\/]+/);
  const kept: string[] = [];
  for (const step of steps) {
    if (step === "..") kept.pop();
    else if (step !== "" && step !== ".") kept.push(step);
  }
  return [root, ...kept].join("/");
}

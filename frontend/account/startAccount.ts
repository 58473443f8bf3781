import type { Stop } from "../shell/features/Feature.ts";
import { signInRestored, useAuthStore } from "./authStore.ts";
import { startAuthGuard } from "./session/authGuard.ts";
import { syncSkillKeyOnLogin } from "./skillKey.ts";

/** Nothing here waits for a service. */
export async function startAccount(): Promise<Stop> {
  await signInRestored();
  const { user } = useAuthStore.getState();
  // The page reloads right after a sign-in, mostly before that has its skill key.
  if (user?.tokenValue) void syncSkillKeyOnLogin(user);
  return startAuthGuard();
}

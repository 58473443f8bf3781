import { baseName } from "../../../shared/fileNames.ts";
import { signInRestored, useAuthStore } from "../../account/authStore.ts";
import { getSkillKeyStatus } from "../../account/skillKey.ts";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { APP_VERSION } from "../../shell/appVersion.ts";
import * as paths from "../../shell/desktopBridge/paths.ts";

/** Tells the agent about the computer, the program, and what the signed-in account may use. */
export async function inspectRuntimeHealth() {
  await signInRestored();
  const [system, skillsStatus] = await Promise.all([getSystemInfoData(), skillKeyStatus()]);
  const { isLoggedIn, user } = useAuthStore.getState();
  const { providers, updateInfo } = useSettingsStore.getState();
  const hosted = providers.find(({ isEnterprise }) => isEnterprise);
  const models = hosted?.enabled ? hosted.models.map(({ id, label }) => label || id) : [];
  const loggedIn = isLoggedIn && user !== null;
  return {
    system,
    software: {
      app: { name: "TavoAgent", version: APP_VERSION, availableUpdate: updateInfo?.version },
      account: { loggedIn, displayName: (loggedIn && user.accountName) || undefined },
      entitlements: {
        managedModels: { status: provisioned(models.length > 0), serviceName: hosted?.name, models },
        skills: { status: skillsStatus },
      },
    },
  };
}

async function getSystemInfoData() {
  const [platform, home, desktop, documents, downloads] = await Promise.all([
    paths.platform(),
    paths.homeDir(),
    paths.desktopDir(),
    paths.documentDir(),
    paths.downloadDir(),
  ]);
  const username = baseName(home).replace(/^[\\/]*$/, "user");
  return { platform, username, home, desktop, documents, downloads };
}

async function skillKeyStatus(): Promise<string> {
  const { isLoggedIn, user } = useAuthStore.getState();
  if (!isLoggedIn || !user?.accountCode) return "authentication-required";
  return getSkillKeyStatus(user.accountCode).then(
    ({ matched }) => provisioned(matched),
    () => "unknown",
  );
}

function provisioned(isThere: boolean): string {
  return isThere ? "provisioned" : "not-provisioned";
}

import { isTestPackageInstalled } from "../../scripts/systemPackages.mjs";

/**
 * For `test.skipIf`: whether one of these Debian packages is missing. Where the tests decide what lands, nothing is
 * skipped: the file fails.
 */
export function lacks(...packages: string[]): boolean {
  const missing = packages.filter((name) => !isTestPackageInstalled(name)).join(" ");
  if (!missing) return false;
  const advice = `sudo apt-get install ${missing}`;
  if (process.env.CI === "true") throw new Error(`These tests need a package that is missing: ${advice}`);
  console.warn(`Tests are skipped for want of a package: ${advice}`);
  return true;
}

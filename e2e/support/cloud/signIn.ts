import type { Page } from "playwright-core";
import type { CloudAccount } from "./cloudState.ts";

/** Fills in the login page, which is open, and submits it. */
export async function submitPassword(
  page: Page,
  { loginName, password }: Pick<CloudAccount, "loginName" | "password">,
): Promise<void> {
  const login = page.getByRole("dialog", { name: "Welcome back" });
  await login.getByRole("radio", { name: "Password" }).click();
  // A saved password that arrives while a field is being filled would mix with it; typing keeps it away.
  await login.getByLabel("Username").press("x");
  await login.getByLabel("Username").fill(loginName);
  await login.getByLabel("Password", { exact: true }).fill(password);
  await login.getByRole("button", { name: "Sign in", exact: true }).click();
}

/** Does what makes the page load anew, and waits until it stands again. */
export async function reloadedBy(page: Page, action: () => Promise<unknown>): Promise<void> {
  await Promise.all([page.waitForEvent("load"), action()]);
  await page.locator("#tavo-boot:not(.is-leaving)").waitFor({ state: "detached" });
}

/** Signs in from the sidebar, as a user does. */
export async function signIn(page: Page, account: CloudAccount): Promise<void> {
  await page.getByRole("button", { name: "Sign in", exact: true }).click();
  await reloadedBy(page, () => submitPassword(page, account));
  await page.getByRole("button", { name: account.name }).waitFor();
}

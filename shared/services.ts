/** The maker's own services. None has an address unless the build or the environment gives it one. */
export const SERVICE_NAMES = [
  "account",
  "token",
  "payment",
  "speech",
  "site",
  "feedback",
  "updates",
  "skillHub",
  "jov",
  "yellowPage",
  "mapSearch",
  "domainData",
  "customs",
  "contact",
] as const;

export type ServiceName = (typeof SERVICE_NAMES)[number];

/** Base addresses, without a slash at the end. A service that is missing here is never asked. */
export type ServiceTable = Partial<Record<ServiceName, string>>;

/** The environment variable that overrides the address from the build, such as "TAVOAGENT_SKILL_HUB_BASE_URL". */
export function serviceVariable(name: ServiceName): string {
  return `TAVOAGENT_${name.replace(/[A-Z]/g, "_$&").toUpperCase()}_BASE_URL`;
}

/**
 * Passwords and tokens are sent to these addresses. So they must use HTTPS, unless the service runs on this computer.
 */
const BASE_ADDRESS = /^(https:\/\/([\w.-]+|\[[\da-f:]+\])|http:\/\/127\.0\.0\.1)(:\d{1,5})?(\/[^\s?#\\]*)?$/i;

export function parseServices(
  built: Partial<Record<ServiceName, unknown>>,
  environment: Record<string, string | undefined>,
): { services: ServiceTable; refused: ServiceName[] } {
  const services: ServiceTable = {};
  const refused: ServiceName[] = [];
  for (const name of SERVICE_NAMES) {
    const address = String(environment[serviceVariable(name)] ?? built[name] ?? "").trim();
    if (BASE_ADDRESS.test(address)) services[name] = address.replace(/\/+$/, "");
    else if (address) refused.push(name);
  }
  return { services, refused };
}

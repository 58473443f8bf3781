import { getCACertificates, setDefaultCACertificates } from "node:tls";
import { once } from "../../shared/once.ts";
import { log } from "../log.ts";

/**
 * Trusts the certificates in the system's store, as every browser does. Company gateways and virus scanners that look
 * into connections have put their own there. Call it before the first connection to an outside host, but not as the
 * program starts, since it takes a moment.
 */
export const trustSystemCertificates = once((): void => {
  try {
    const all = [...getCACertificates("default"), ...getCACertificates("system")];
    setDefaultCACertificates([...new Set(all)]);
  } catch (error) {
    log("network", "The system's certificates cannot be used:", error);
  }
});

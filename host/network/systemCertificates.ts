import { getCACertificates, setDefaultCACertificates } from "node:tls";
import { once } from "../../shared/once.ts";
import { log } from "../log.ts";

/**
 * Company gateways and virus scanners that look into connections have put their own certificate into the system's
 * store, which every browser trusts. To be called before the first connection to an outside host: it holds the program
 * up for a moment, so no start should wait for it.
 */
export const trustSystemCertificates = once((): void => {
  try {
    const all = [...getCACertificates("default"), ...getCACertificates("system")];
    setDefaultCACertificates([...new Set(all)]);
  } catch (error) {
    log("network", "The system's certificates cannot be used:", error);
  }
});

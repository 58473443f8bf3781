import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { join } from "node:path";

/** For 127.0.0.1 and its own name, signed by itself: who trusts it names its file in NODE_EXTRA_CA_CERTS. */
export interface TestCertificate {
  keyPath: string;
  certPath: string;
  key: Buffer;
  cert: Buffer;
}

export function makeCertificate(folder: string, name: string): TestCertificate {
  const [keyPath, certPath] = [join(folder, `${name}.key`), join(folder, `${name}.pem`)];
  const request = "req -x509 -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes -days 2".split(" ");
  const names = ["-subj", `/CN=${name}`, "-addext", `subjectAltName=IP:127.0.0.1,DNS:${name}`];
  execFileSync("openssl", [...request, ...names, "-keyout", keyPath, "-out", certPath], { stdio: "ignore" });
  return { keyPath, certPath, key: readFileSync(keyPath), cert: readFileSync(certPath) };
}

import { BlockList, isIP } from "node:net";

const PRIVATE_RANGES = new BlockList();
for (const range of [
  "0.0.0.0/8",
  "10.0.0.0/8",
  "127.0.0.0/8",
  "169.254.0.0/16",
  "172.16.0.0/12",
  "192.168.0.0/16",
  "::/127",
  "fc00::/7",
  "fe80::/10",
]) {
  const [start = "", bits] = range.split("/");
  PRIVATE_RANGES.addSubnet(start, Number(bits), familyOf(start));
}

function familyOf(address: string) {
  return isIP(address) === 6 ? "ipv6" : "ipv4";
}

/** By value, however it is written. An IPv4 address in IPv6 form is judged as that IPv4 address. */
export function isPrivateAddress(address: string): boolean {
  const withoutZone = address.replace(/%.*/, "");
  return isIP(withoutZone) !== 0 && PRIVATE_RANGES.check(withoutZone, familyOf(withoutZone));
}

/** All addresses of a host name. */
export type ResolveHost = (hostname: string) => Promise<string[]>;

/** Answers the addresses that have passed. Only they may be connected to: asked again, a name can answer otherwise. */
export async function validatePublicUrl(url: URL, resolve: ResolveHost): Promise<string[]> {
  const { protocol, hostname } = url;
  if (protocol !== "http:" && protocol !== "https:") throw new Error(`不支持的协议: ${protocol}`);
  if (url.username || url.password) throw new Error("URL 不能包含用户名或密码");
  if (hostname === "localhost" || hostname.endsWith(".local"))
    throw new Error(`不允许访问本机地址: ${hostname}`);
  const host = hostname.replace(/^\[|\]$/g, "");
  const addresses = isIP(host) ? [host] : await resolve(host);
  if (addresses.length === 0 || addresses.some(isPrivateAddress))
    throw new Error(`不允许访问内网地址: ${hostname}`);
  return addresses;
}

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

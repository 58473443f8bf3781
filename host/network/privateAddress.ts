import { BlockList, isIP } from "node:net";
import { networkInterfaces } from "node:os";

export type Interfaces = ReturnType<typeof networkInterfaces>;

const PRIVATE_RANGES = new BlockList();
for (const range of [
  "0.0.0.0/8",
  "10.0.0.0/8",
  "100.64.0.0/10",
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

/**
 * Whether one of the addresses belongs to this computer or its network. The spelling makes no difference: an IPv4
 * address in IPv6 form counts as the IPv4 address.
 */
export function hasPrivateAddress(
  addresses: readonly string[],
  interfaces: Interfaces = networkInterfaces(),
): boolean {
  const ranges = [PRIVATE_RANGES, ownNetworks(interfaces)];
  return addresses
    .map((address) => address.replace(/%.*/, ""))
    .some(
      (address) => isIP(address) !== 0 && ranges.some((range) => range.check(address, familyOf(address))),
    );
}

/**
 * Some proxy programs invent an address for each host name. It begins with 198.18 or 198.19. If they invent an IPv6
 * address as well, that is dropped, because it would look like one of a private network.
 */
export function withoutInvented(addresses: string[]): string[] {
  const ofTunnel = addresses.filter((address) => /^198\.1[89]\./.test(address));
  return ofTunnel.length > 0 ? ofTunnel : addresses;
}

/**
 * The networks that this computer belongs to. Their addresses may look public: with IPv6, all devices in a house have
 * public ones.
 */
function ownNetworks(interfaces: Interfaces): BlockList {
  const own = new BlockList();
  for (const { address, cidr, mac } of Object.values(interfaces).flatMap((all) => all ?? [])) {
    own.addAddress(address, familyOf(address));
    // The whole network counts as the computer's own, unless it is that of a tunnel, which has no hardware address:
    // behind the tunnel of a proxy program, every web site gets an address of the tunnel's network.
    if (cidr && /[^0:]/.test(mac)) own.addSubnet(address, Number(cidr.split("/")[1]), familyOf(address));
  }
  return own;
}

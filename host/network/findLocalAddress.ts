import { createSocket } from "node:dgram";
import { networkInterfaces } from "node:os";

/** Belongs to nobody. Nothing is sent there: a UDP `connect` only makes the system choose this computer's address. */
const ANYWHERE = "192.0.2.1";

/** This computer's address on the local network; null when it has none. */
export async function findLocalAddress(): Promise<string | null> {
  return (await addressTowardsOutside()) ?? firstOutsideInterface() ?? null;
}

/**
 * The address under which other hosts see this computer. A list of all addresses would not tell, since virtual networks
 * have some as well.
 */
function addressTowardsOutside(): Promise<string | undefined> {
  return new Promise((resolve) => {
    const socket = createSocket("udp4");
    const finish = (address?: string) => {
      socket.close();
      resolve(address);
    };
    socket.once("error", () => finish());
    socket.connect(9, ANYWHERE, () => finish(socket.address().address));
  });
}

function firstOutsideInterface(): string | undefined {
  const addresses = Object.values(networkInterfaces()).flatMap((all) => all ?? []);
  return addresses.find(({ family, internal }) => family === "IPv4" && !internal)?.address;
}

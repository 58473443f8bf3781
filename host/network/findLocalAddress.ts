import { createSocket } from "node:dgram";
import { networkInterfaces } from "node:os";

/** An address from the range for documentation. Nothing is sent there: the system only picks the way. */
const ANYWHERE = "192.0.2.1";

/** This computer's address on the local network; nothing without one. */
export async function findLocalAddress(): Promise<string | null> {
  return (await addressTowardsOutside()) ?? firstOutsideInterface() ?? null;
}

/** The address that other hosts see; virtual networks have addresses too. */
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

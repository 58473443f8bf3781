import { companyDomainsOf } from "../../../shared/mailDomains.ts";

const REMEMBERED_MS = 5 * 60_000;

/** Who has written to the user. Outreach writes to hundreds, and a server may take a minute for each search. */
export class KnownWriters {
  #at = 0;
  #sought: string[] = [];
  #found: string[] = [];

  /** Addresses, or domains of some. Looks for those of `next` as well, who are to be written to soon. */
  async include(
    senders: string[],
    next: string[],
    findSenders: (wanted: string[]) => Promise<string[]>,
  ): Promise<boolean> {
    const isKnown = (sender: string) => this.#sought.some((known) => sender.endsWith(known));
    if (Date.now() - this.#at > REMEMBERED_MS || !senders.every(isKnown)) {
      const sought = [...new Set([...senders, ...next])];
      this.#found = await findSenders(sought);
      [this.#sought, this.#at] = [sought, Date.now()];
    }
    const known = this.#found.flatMap((address) => [address, ...companyDomainsOf(address)]);
    return senders.some((sender) => known.includes(sender));
  }
}

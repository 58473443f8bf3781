// Measures loading a page of the mail list from the server, beside a bare IMAP client, and from a large mailbox beside
// a small one.
import { ImapFlow } from "imapflow";
import { answerOf, MAIL_PASSWORD, MailServers } from "../e2e/support/mail/MailServers.ts";
import { multipart, textPart } from "../e2e/support/mail/messages.ts";
import { lacksDovecot } from "../e2e/support/mail/TestDovecot.ts";
import { TestHost } from "../e2e/support/TestHost.ts";
import { listMessages } from "../shared/api/mail.ts";
import { compare, median } from "./support/compare.ts";

const PAGE = 50;
const REPEATS = 15;

// Without Dovecot there is no server to measure, so the run ends as a success before anything is
// started.
if (lacksDovecot()) process.exit(0);

/** A mail that is longer than the part of it that the list fetches. */
function inquiry(number: number): Buffer {
  const words = "Please quote 2 x 40HQ of M8 hex bolts, zinc plated, CIF Hamburg. 请报价。\r\n".repeat(50);
  const parts = [textPart(words), textPart(`<p>${words}</p>`, "html")];
  return multipart({ Subject: `Inquiry ${number}` }, "alternative", parts);
}

/**
 * Returns the median of 15 loads in milliseconds. The length is checked after the time is taken,
 * and a page that is not full stops the run, because it would be quicker to load and spoil the
 * comparison.
 */
async function timeOf(readPage: () => Promise<unknown[]>): Promise<number> {
  const times: number[] = [];
  for (let count = 0; count < REPEATS; count++) {
    const start = performance.now();
    const { length } = await readPage();
    times.push(performance.now() - start);
    if (length !== PAGE) throw new Error(`A page has ${length} messages`);
  }
  return median(times);
}

const servers = await MailServers.start();
const host = await TestHost.start({ env: servers.env });

async function mailboxOf(email: string, size: number): Promise<() => Promise<number>> {
  // All mails are delivered before the account is added, so the host meets a full mailbox from the
  // beginning.
  for (let number = 1; number <= size; number++) servers.imap.deliver(email, inquiry(number));
  const input = { accountId: await servers.addAccount(host, email), limit: PAGE, force: "1" } as const;
  return () => timeOf(async () => (await answerOf(host, listMessages, input)).items);
}

/**
 * Reads the same small mailbox as the product. The ca entry lets the client accept the test
 * server's own certificate.
 */
const bare = new ImapFlow({
  host: "127.0.0.1",
  port: servers.imap.tlsPort,
  secure: true,
  tls: { ca: servers.certificate.cert },
  auth: { user: "small@trader.example", pass: MAIL_PASSWORD },
  logger: false,
});

async function barePage(): Promise<unknown[]> {
  // search() can return false, which becomes an empty list here.
  const uids = (await bare.search({ all: true }, { uid: true })) || [];
  const query = {
    envelope: true,
    flags: true,
    internalDate: true,
    bodyStructure: true,
    source: { maxLength: 6144 },
  };
  // UIDs ascend, so the last 50 belong to the newest mails; of 200, these are places 150 to 199.
  // Both calls need the uid option, or the numbers would be taken for positions in the mailbox.
  return bare.fetchAll(uids.slice(-PAGE), query, { uid: true });
}

try {
  const large = await mailboxOf("large@trader.example", 20_000);
  const small = await mailboxOf("small@trader.example", 200);
  // Connecting and opening the mailbox happen once, outside the measurement, so the baseline times
  // only the search and the fetch.
  await bare.connect();
  await bare.mailboxOpen("INBOX");
  await compare({
    name: "a forced page of 50 messages",
    atMost: 4,
    product: small,
    baseline: () => timeOf(barePage),
    rounds: 9,
  });
  await compare({
    name: "that page from 20,000 messages beside 200",
    atMost: 2,
    product: large,
    baseline: small,
    rounds: 9,
  });
} finally {
  // The client is closed first, while its server is still running.
  bare.close();
  await Promise.all([host.dispose(), servers.stop()]);
}

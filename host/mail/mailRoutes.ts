import type { FastifyInstance } from "fastify";
import * as mailApi from "../../shared/api/mail.ts";
import type { ApiRoute } from "../../shared/api/route.ts";
import type { EveryMember } from "../../shared/EveryMember.ts";
import { asText } from "../../shared/looseValues.ts";
import type { MailSearchInput } from "../../shared/mail.ts";
import { failingAs } from "../api/ApiFailure.ts";
import { handle, type Untrusted } from "../api/handle.ts";
import type { MailFolder } from "./accounts/MailAccounts.ts";
import { givenNumber } from "./inputs.ts";
import type { MailRuntime } from "./MailRuntime.ts";
import type { MailService } from "./MailService.ts";

const done = { ok: true } as const;

export function registerMailRoutes(api: FastifyInstance, runtime: MailRuntime): void {
  function serve<Input, Answer>(
    route: ApiRoute<Input, Answer>,
    failureStatus: number,
    answer: (mail: MailService, input: Untrusted<Input>) => Answer | Promise<Answer>,
  ): void {
    handle(api, route, (input) =>
      failingAs("MAIL_ERROR", async () => answer(await runtime.get(), input), failureStatus),
    );
  }

  serve(mailApi.listMailProviders, 500, (mail) => mail.accounts.listProviders());
  serve(mailApi.readMailPreferences, 500, (mail) => mail.preferences.get());
  serve(mailApi.saveMailPreferences, 400, (mail, input) => mail.preferences.save(input));

  serve(mailApi.listMailAccounts, 500, (mail) => mail.accounts.listAccounts());
  serve(mailApi.readMailAccount, 404, (mail, { id }) => mail.accounts.getAccount(asText(id)));
  serve(mailApi.saveMailAccount, 400, (mail, input) => mail.accounts.saveAccount(input));
  serve(mailApi.updateMailAccount, 400, (mail, input) => mail.accounts.saveAccount(input));
  serve(mailApi.deleteMailAccount, 404, (mail, { id }) => {
    mail.accounts.deleteAccount(asText(id));
    return done;
  });
  serve(mailApi.testMailAccount, 400, (mail, { id, protocol }) =>
    mail.accounts.testAccount(asText(id), protocol === "imap" || protocol === "smtp" ? protocol : "both"),
  );
  serve(mailApi.listMailboxes, 400, (mail, { id }) => mail.reader.listMailboxes(asText(id)));
  serve(mailApi.findSentMailbox, 400, (mail, { id }) => mail.reader.sentMailbox(asText(id)));

  serve(mailApi.listMessages, 400, (mail, query) =>
    mail.reader.searchCached(
      {
        ...folderOf(query),
        from: asText(query.from),
        to: asText(query.to),
        subject: asText(query.subject),
        text: asText(query.text),
        since: asText(query.since),
        before: asText(query.before),
        unseen: query.unseen === "true",
        seen: query.seen === "true",
        limit: givenNumber(query.limit),
        offset: givenNumber(query.offset),
      } satisfies EveryMember<Omit<MailSearchInput, keyof MailFolder>>,
      query.force === "1",
    ),
  );
  serve(mailApi.readMessage, 400, (mail, input) =>
    mail.reader.getMessage(folderOf(input), Number(input.uid)),
  );
  serve(mailApi.markMessage, 400, async (mail, input) => {
    await mail.reader.mark(folderOf(input), [Number(input.uid)], Boolean(input.read));
    return done;
  });
  serve(mailApi.moveMessage, 400, async (mail, input) => {
    await mail.reader.moveMessages(folderOf(input), [Number(input.uid)], asText(input.toMailbox));
    return done;
  });
  serve(mailApi.deleteMessage, 400, async (mail, input) => {
    await mail.reader.deleteMessages(folderOf(input), [Number(input.uid)]);
    return done;
  });

  serve(mailApi.sendMail, 400, async ({ outbox }, mail) => {
    const { notice, ...result } = await outbox.send({ mail });
    return result;
  });
  serve(mailApi.listDeliveries, 400, (mail, { recipient, limit }) =>
    mail.journal.findByRecipient(asText(recipient), givenNumber(limit)),
  );

  serve(mailApi.readMailMigration, 500, (mail) => mail.accounts.migrationStatus());
  serve(mailApi.importLegacyAccounts, 400, (mail) => mail.accounts.importLegacyAccounts());
}

function folderOf({ accountId, mailbox, uidValidity }: Untrusted<MailFolder>): MailFolder {
  return { accountId: asText(accountId), mailbox: asText(mailbox), uidValidity: givenNumber(uidValidity) };
}

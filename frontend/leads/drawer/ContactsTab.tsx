import { useCallback, useState } from "react";
import type { CompanyContactItem } from "../../../shared/leads/companyDetail.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { leadTexts } from "../../shell/i18n/texts/leads.ts";
import { EmptyState } from "../../shell/ui/EmptyState.tsx";
import { DelayedSearch, TickBox } from "../controls.tsx";
import { leadManagementClient } from "../leadManagementClient.ts";
import { PagedList } from "../PagedList.tsx";
import { usePagedAnswer } from "../useAnswer.ts";
import { joinParts } from "../vocabulary.ts";
import { ContactMethods, contactMethodsOf } from "./ContactMethods.tsx";
import { Paragraph } from "./pieces.tsx";

export function ContactsTab({ companyId }: { companyId: string }) {
  const { drawer } = useTexts(leadTexts);
  const [query, setQuery] = useState("");
  const [hasEmail, setHasEmail] = useState(false);
  const list = usePagedAnswer(
    useCallback(
      (cursor?: string) =>
        leadManagementClient.listCompanyContacts(companyId, { query, hasEmail, limit: 20, cursor }),
      [companyId, query, hasEmail],
    ),
  );
  return (
    <>
      <div className="flex gap-4 px-5 pt-3 pb-1">
        <DelayedSearch label={drawer.searchContacts} value={query} onSearch={setQuery} />
        <TickBox checked={hasEmail} onChange={setHasEmail}>
          {drawer.withEmail}
        </TickBox>
      </div>
      <PagedList list={list} empty={<EmptyState title={drawer.noContacts} />}>
        {(contacts) => (
          <ul className="divide-y divide-border">
            {contacts.map((contact) => (
              <ContactCard key={contact.id} contact={contact} />
            ))}
          </ul>
        )}
      </PagedList>
    </>
  );
}

function ContactCard({ contact }: { contact: CompanyContactItem }) {
  const { drawer } = useTexts(leadTexts);
  const { position, department, location, occupation } = contact;
  return (
    <li className="space-y-1.5 px-5 py-3">
      <div className="wrap-anywhere select-text">
        <p className="font-semibold">{contact.full_name}</p>
        <p className="text-muted text-note">
          {joinParts(position, department, location) || drawer.positionMissing}
        </p>
      </div>
      {occupation && occupation !== position && <Paragraph>{occupation}</Paragraph>}
      <ContactMethods narrow methods={contactMethodsOf(contact.channels)} />
    </li>
  );
}

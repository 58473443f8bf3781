import { ownDomain } from "../../../shared/leads/sharedHosts.ts";
import { CompanyEdits, checkedStatus, followupTexts } from "../companies/CompanyEdits.ts";
import { findCompanyOutsideTrash } from "../companies/companyLookups.ts";
import { EntityWriter, type StoredEntity } from "../ingest/EntityWriter.ts";
import type { CompanyFacts, ContactFacts } from "../ingest/records.ts";
import { storedCountry } from "../rules/countries.ts";
import { normalizeText } from "../rules/identity.ts";
import { addMainChannels } from "./channelWrites.ts";
import type { ViewWrite, ViewWriter } from "./ViewWrite.ts";

const COMPANY_TEXTS = [
  "name",
  "country_code",
  "province",
  "city",
  "address",
  "website_url",
  "industry",
  "description",
];
const COMPANY_COLUMNS = [
  ...COMPANY_TEXTS,
  "primary_domain",
  "lifecycle_status",
  "email",
  "phone",
  "linkedin",
];

export const companyWriter: ViewWriter = {
  insertable: ["company_id", ...COMPANY_COLUMNS],
  updatable: COMPANY_COLUMNS,

  insert(write) {
    const { db, time } = write;
    const entities = new EntityWriter(db);
    const facts = companyFacts(write);
    const known = entities.findCompany(facts);
    if (known) throw alreadyKnown(write, known);
    const { id, publicId } = entities.upsertCompany(facts, time);
    db.update("companies", id, {
      public_id: write.text("company_id") ?? publicId,
      lifecycle_status: checkedStatus(write.text("lifecycle_status") ?? "candidate"),
    });
    addMainChannels(write, id);
  },

  update(write) {
    const { db, time } = write;
    const company = write.company();
    const { name, domain: givenDomain, websiteUrl } = companyFacts(write);
    const domain = ownDomain(givenDomain) || ownDomain(write.changes("website_url") ? websiteUrl : "");
    if (!name && !domain) throw new Error("Company candidate has no identity");
    // Refuse an empty value: it removes no stored channel, so the statement would succeed and the old address still be
    // there.
    const emptied = ["email", "phone", "linkedin"].find((column) => write.empties(column));
    if (emptied) throw new Error(`${emptied} can be replaced but not removed`);
    if (domain && domain !== company.primary_domain) {
      const holder = db.get<StoredEntity>(
        "SELECT id, public_id AS publicId FROM companies WHERE primary_domain = ? AND merged_into_id IS NULL",
        domain,
      );
      if (holder) throw alreadyKnown(write, holder);
    }
    db.update("companies", company.id, {
      ...Object.fromEntries(COMPANY_TEXTS.map((column) => [column, write.text(column) ?? null])),
      country_code: storedCountry(write.text("country_code")),
      normalized_name: write.changes("name") ? normalizeText(name || domain) : company.normalized_name,
      primary_domain: domain || null,
      lifecycle_status: checkedStatus(write.text("lifecycle_status")),
      updated_at: time,
    });
    addMainChannels(write, company.id);
  },
};

function companyFacts(write: ViewWrite): CompanyFacts {
  return {
    name: write.text("name") ?? "",
    domain: write.text("primary_domain"),
    websiteUrl: write.text("website_url"),
    countryCode: write.text("country_code"),
    province: write.text("province"),
    city: write.text("city"),
    address: write.text("address"),
    industry: write.text("industry"),
    description: write.text("description"),
  };
}

/** Says if the company is in the trash. The agent cannot see the trash, and would go on looking for the company. */
function alreadyKnown({ db }: ViewWrite, { publicId }: StoredEntity): Error {
  const place = findCompanyOutsideTrash(db, publicId) ? "" : " in the trash";
  return new Error(`The company already exists${place}: ${publicId}`);
}

export const contactWriter: ViewWriter = {
  insertable: ["contact_id", "company_id", "name", "position", "department"],
  updatable: ["name", "position", "department"],

  insert(write) {
    const { db, time } = write;
    const companyId = write.company().id;
    const entities = new EntityWriter(db);
    const facts = contactFacts(write);
    const known = entities.findContact(companyId, facts, time);
    if (known) throw new Error(`The contact already exists: ${known.publicId}`);
    const { id, publicId } = entities.upsertContact(companyId, facts, time);
    db.update("contacts", id, { public_id: write.text("contact_id") ?? publicId });
    entities.refreshCompanyCounters(companyId, time);
  },

  update(write) {
    const { db, time } = write;
    const companyId = write.company().id;
    const { fullName, position = null, department = null } = contactFacts(write);
    const names = { full_name: fullName, normalized_name: normalizeText(fullName) };
    db.update("contacts", write.contactOf(companyId) as number, {
      ...names,
      position,
      department,
      updated_at: time,
    });
    db.update("companies", companyId, { updated_at: time });
  },
};

function contactFacts(write: ViewWrite): ContactFacts {
  const [position, department] = [write.text("position"), write.text("department")];
  return { fullName: write.required("name"), position, department, channels: [] };
}

const FOLLOWUP_TEXTS = ["activity_type", "direction", "result", "summary", "next_action"];

export const followupWriter: ViewWriter = {
  insertable: [
    "followup_id",
    "company_id",
    "contact_id",
    "occurred_at",
    "next_followup_at",
    ...FOLLOWUP_TEXTS,
  ],
  updatable: FOLLOWUP_TEXTS,

  insert(write) {
    const company = write.company();
    // Throws if the contact is unknown, so that the agent learns of it. `writeFollowup` would silently leave him out.
    write.contactOf(company.id);
    const followup = {
      companyId: company.public_id,
      contactId: write.text("contact_id"),
      ...followupInput(write),
      occurredAt: write.moment("occurred_at"),
      nextFollowupAt: write.moment("next_followup_at"),
    };
    new CompanyEdits(write.db, () => write.time).writeFollowup(followup, write.text("followup_id"));
  },

  update(write) {
    const { db } = write;
    const { id } = db.one<{ id: number }>(
      "SELECT id FROM followup_activities WHERE public_id = ?",
      write.earlier("followup_id"),
    );
    db.update("followup_activities", id, followupTexts(followupInput(write)));
  },
};

function followupInput(write: ViewWrite) {
  return {
    activityType: write.required("activity_type"),
    direction: write.text("direction"),
    result: write.text("result"),
    summary: write.required("summary"),
    nextAction: write.text("next_action"),
  };
}

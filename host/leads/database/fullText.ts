import type { CachedStatementDatabase } from "./CachedStatementDatabase.ts";

const TOKENIZER = "tokenize = 'unicode61 remove_diacritics 2'";

const ADD_COMPANY = `INSERT INTO company_search_fts (rowid, name, primary_domain)
  VALUES (new.id, new.name, ifnull(new.primary_domain, ''));`;
const DROP_COMPANY = "DELETE FROM company_search_fts WHERE rowid = old.id;";
const ADD_CHANNEL = `INSERT INTO channel_search_fts (rowid, normalized_value, company_id)
  VALUES (new.id, new.normalized_value, new.company_id);`;
const DROP_CHANNEL = "DELETE FROM channel_search_fts WHERE rowid = old.id;";
const ADD_CONTACT = `INSERT INTO contact_search_fts (rowid, normalized_name, company_id)
  VALUES (new.id, ifnull(new.normalized_name, ''), new.company_id);`;
const DROP_CONTACT = "DELETE FROM contact_search_fts WHERE rowid = old.id;";

// Whenever a search finds a company again, it writes these columns, nearly always with the same values. The WHEN
// clauses spare the full-text index that work.
const SCHEMA = `
  CREATE TABLE IF NOT EXISTS lead_schema_meta (key TEXT PRIMARY KEY, value TEXT NOT NULL);
  CREATE VIRTUAL TABLE IF NOT EXISTS company_search_fts USING fts5(name, primary_domain, ${TOKENIZER});
  CREATE VIRTUAL TABLE IF NOT EXISTS channel_search_fts
    USING fts5(normalized_value, company_id UNINDEXED, ${TOKENIZER});
  CREATE VIRTUAL TABLE IF NOT EXISTS contact_search_fts
    USING fts5(normalized_name, company_id UNINDEXED, ${TOKENIZER});

  CREATE TRIGGER IF NOT EXISTS companies_search_insert AFTER INSERT ON companies BEGIN ${ADD_COMPANY} END;
  CREATE TRIGGER IF NOT EXISTS companies_search_delete AFTER DELETE ON companies BEGIN ${DROP_COMPANY} END;
  CREATE TRIGGER IF NOT EXISTS companies_search_update AFTER UPDATE OF name, primary_domain ON companies
    WHEN new.name IS NOT old.name OR new.primary_domain IS NOT old.primary_domain
    BEGIN ${DROP_COMPANY} ${ADD_COMPANY} END;

  CREATE TRIGGER IF NOT EXISTS channels_search_insert AFTER INSERT ON entity_channels BEGIN ${ADD_CHANNEL} END;
  CREATE TRIGGER IF NOT EXISTS channels_search_delete AFTER DELETE ON entity_channels BEGIN ${DROP_CHANNEL} END;
  CREATE TRIGGER IF NOT EXISTS channels_search_update AFTER UPDATE OF normalized_value, company_id ON entity_channels
    WHEN new.normalized_value IS NOT old.normalized_value OR new.company_id IS NOT old.company_id
    BEGIN ${DROP_CHANNEL} ${ADD_CHANNEL} END;

  CREATE TRIGGER IF NOT EXISTS contacts_search_insert AFTER INSERT ON contacts BEGIN ${ADD_CONTACT} END;
  CREATE TRIGGER IF NOT EXISTS contacts_search_delete AFTER DELETE ON contacts BEGIN ${DROP_CONTACT} END;
  CREATE TRIGGER IF NOT EXISTS contacts_search_update AFTER UPDATE OF normalized_name, company_id ON contacts
    WHEN new.normalized_name IS NOT old.normalized_name OR new.company_id IS NOT old.company_id
    BEGIN ${DROP_CONTACT} ${ADD_CONTACT} END;`;

// The SQL that enters existing records into the full-text tables. Each part runs only once: its name is then stored in
// the file. An earlier release could fill tables without storing the name, so each part first empties its tables.
const FILLS = {
  "full-text-search-v1": `
    DELETE FROM company_search_fts;
    DELETE FROM channel_search_fts;
    INSERT INTO company_search_fts (rowid, name, primary_domain)
      SELECT id, name, ifnull(primary_domain, '') FROM companies;
    INSERT INTO channel_search_fts (rowid, normalized_value, company_id)
      SELECT id, normalized_value, company_id FROM entity_channels;`,
  "contact-search-v1": `
    DELETE FROM contact_search_fts;
    INSERT INTO contact_search_fts (rowid, normalized_name, company_id)
      SELECT id, ifnull(normalized_name, ''), company_id FROM contacts;`,
};

/** Creates the full-text tables and fills them once. From then on triggers keep them up to date. */
export function migrateFullTextSearch(db: CachedStatementDatabase): void {
  db.transaction(() => {
    db.exec(SCHEMA);
    for (const [mark, fill] of Object.entries(FILLS)) {
      if (db.count("lead_schema_meta WHERE key = ?", mark) > 0) continue;
      db.exec(fill);
      db.insert("lead_schema_meta", { key: mark, value: "1" });
    }
  });
}

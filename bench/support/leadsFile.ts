// Writes a customer database as it looks after years of use. On average, a company has two contacts, seven and a half
// channels (addresses, numbers, sites) and three records of where it was found.
import { randomUUID } from "node:crypto";
import { openLeadConnection } from "../../host/leads/database/CachedStatementDatabase.ts";
import { TABLES } from "../../host/leads/database/tables.ts";
import { LeadDatabase } from "../../host/leads/LeadDatabase.ts";
import { normalizeChannel, normalizeText } from "../../host/leads/rules/identity.ts";

const BATCH_SIZE = 100;
/**
 * This list and HAN have 20 entries each, the base that `wordFor` counts in. With fewer, different
 * numbers would give the same word.
 */
const SYLLABLES = "ba co de fi ga ho ju ke li mo nu pa ri so tu ve wa xi yo ze".split(" ");
const HAN = [..."宏达华盛永安泰和金源顺丰利恒通新明远东兴"];
const TRADES = ["Trading", "Furniture", "Solar", "Textiles", "Lighting", "Foods", "Tools", "Imports"];
const PLACES = [
  ["US", "TX", "Austin"],
  ["US", "NY", "New York"],
  ["DE", "Bayern", "München"],
  ["FR", "Île-de-France", "Paris"],
  ["GB", "England", "Leeds"],
  ["AE", "Dubai", "Dubai"],
  ["BR", "SP", "São Paulo"],
] as const;
const TOOLS = [
  ["tavo_search_pro", "yellow_page"],
  ["tavo_map_pro", "map"],
  ["tavo_search_pro", "yellow_page"],
  ["tavo_map_pro", "map"],
  ["tavo_sns_search", "social"],
  ["tavo_map_pro", "map"],
  ["query_importer", "customs"],
] as const;
/**
 * `pick` goes through the 19 entries in turn, so 14 of every 19 companies are candidates and each
 * other status gets one.
 */
const STATUSES = ["following", "qualified", "quoted", "won", "lost", ...Array(14).fill("candidate")];

/**
 * The number wraps around the list, so it can be as large as needed, but it must be a whole number
 * from 0 up.
 */
const pick = <Item>(items: readonly Item[], number: number) => items[number % items.length] as Item;

/** A word that is different for each number: the number's digits in base 20, each as a syllable. */
export function wordFor(number: number, letters = SYLLABLES): string {
  // The lowest digit comes first: 45 is 5 + 2 × 20, which gives "ho", "de", "ba", "ba". Four
  // digits make 160,000 words; after that they repeat.
  return [1, 20, 400, 8000].map((unit) => pick(letters, Math.floor(number / unit))).join("");
}

/**
 * Except for the UUIDs and times, the rows depend only on `companies`. Batches are always full, so
 * 250 companies give 2.5 batches, three passes of the loop and 300 rows.
 */
export function writeLeadsFile(path: string, companies: number): void {
  const db = openLeadConnection(path);
  // Creates only the tables. `LeadDatabase` adds the indexes and the full-text search at the end, which is many times
  // faster than updating them for each row.
  db.exec(`${TABLES} PRAGMA user_version = 8`);
  const start = Date.now() - 400 * 24 * 60 * 60 * 1000;
  const batches = companies / BATCH_SIZE;

  function writeBatch(batch: number): void {
    // Spreads the batches evenly over the last 400 days. With ten batches, batch 5 lies 200 days
    // back.
    const time = Math.round(start + (batch / batches) * (Date.now() - start));
    const [tool, source] = pick(TOOLS, batch);
    // Both lists have seven entries. The extra step after every seven batches keeps a tool from
    // always meeting the same place: batch 0 takes place 0, and batch 7, with the same tool, takes
    // place 1.
    const [country, province, city] = pick(PLACES, batch + Math.floor(batch / 7));
    const taskId = db.insert("lead_search_tasks", {
      public_id: randomUUID(),
      task_key: `turn:${batch}`,
      title: `buyers in ${city}`,
      user_request: `find ${pick(TRADES, batch)} buyers in ${city}`,
      region_label: city,
      status: "completed",
      company_count: BATCH_SIZE,
      started_at: time,
      updated_at: time,
    });
    // Returns just the two columns that `addSource` copies into each record of the run.
    const runOf = (tool_name: string, source_channel: string) => {
      const run = { public_id: randomUUID(), task_id: taskId, status: "completed", started_at: time };
      return { run_id: db.insert("discovery_runs", { ...run, tool_name, source_channel }), source_channel };
    };
    const [search, lookup] = [runOf(tool, source), runOf("contact_by_domains", "decision_maker")];

    for (let index = 0; index < BATCH_SIZE; index++) {
      const number = batch * BATCH_SIZE + index;
      const [word, trade] = [wordFor(number), pick(TRADES, number)];
      const isChinese = number % 5 === 0;
      // One in a hundred companies has the same name as the one before it.
      const latinName =
        index === 2 ? `${wordFor(number - 1)} ${pick(TRADES, number - 1)}` : `${word} ${trade}`;
      // `number / 5` is whole here, so successive Chinese names count up without gaps. Indexes 1
      // and 2 are never Chinese, so the repeated name above does reach the table, while the domain
      // still comes from the company's own word.
      const name = isChinese ? `深圳市${wordFor(number / 5, HAN)}家具有限公司` : `${latinName} Ltd`;
      const domain = `${number % 3 === 0 ? `${word}-${trade.toLowerCase()}` : word}.com`;
      const hasSite = source !== "customs";
      const code = isChinese ? "CN" : country;
      // Three in five companies have contacts.
      const people = pick([0, 2, 3, 0, 5], number + batch);
      // `contact_count` and `source_count` are written by hand and must agree with the rows added
      // below: one company record from the search, and one record per person from the lookup.
      // Adding `batch` when choosing `people` matters too, because otherwise every Chinese company
      // would have no contacts.
      const company_id = db.insert("companies", {
        public_id: randomUUID(),
        name,
        normalized_name: normalizeText(name),
        country_code: source === "yellow_page" ? code.toLowerCase() : code,
        province,
        city,
        address: `${number % 900} Harbour Road, ${city}, ${province}`,
        website_url: hasSite ? `https://www.${domain}` : null,
        primary_domain: hasSite ? domain : null,
        description: `${name} imports and sells goods for homes and offices. `.repeat(4),
        lifecycle_status: pick(STATUSES, number),
        contact_count: people,
        source_count: people > 0 ? 2 : 1,
        last_discovered_at: time,
        created_at: time,
        updated_at: number % 11 === 0 ? start + ((number * 7919) % companies) * 300_000 : time,
      });
      // A null `contact_id` marks a channel of the company itself.
      const addChannel = (contact_id: number | null, namespace: string, kind: string, raw_value: string) => {
        const value = { namespace, kind, raw_value, normalized_value: normalizeChannel(kind, raw_value) };
        db.insert("entity_channels", {
          company_id,
          contact_id,
          ...value,
          first_seen_at: time,
          last_seen_at: time,
        });
      };
      const addSource = (
        run: typeof search,
        record_kind: string,
        record_index: number,
        contact_id: number | null,
      ) => {
        const payload_json = JSON.stringify({
          name,
          domain,
          text: "A record as the service sends it. ".repeat(10),
        });
        const record = { record_kind, record_index, company_id, contact_id, payload_json, observed_at: time };
        db.insert("source_records", { ...run, ...record });
      };
      addSource(search, "company", index, null);
      addChannel(null, "domain", "domain", domain);
      addChannel(null, "web", "website", `https://www.${domain}`);
      if (index % 2 === 0) addChannel(null, "email", "email", `info@${domain}`);
      // These two conditions exclude each other, so each company has either a phone number or a
      // Facebook page.
      if (index % 4 < 2) addChannel(null, "phone", "phone", `+49 30 ${1_000_000 + number}`);
      if (index % 4 > 1) addChannel(null, "facebook", "social", `https://facebook.com/${word}`);
      for (let person = 0; person < people; person++) {
        // Names recur across companies: person 1 of company 12 and person 0 of company 19 both get
        // word 19. The company number at the end of the profile address keeps those apart.
        const full_name = wordFor(number + person * 7);
        const row = { public_id: randomUUID(), company_id, full_name, created_at: time, updated_at: time };
        const contactId = db.insert("contacts", row);
        // No company has more than five people, so the indexes within a run do not collide:
        // company 4 ends at 24 and company 5 starts at 25.
        addSource(lookup, "contact", index * 5 + person, contactId);
        addChannel(contactId, "email", "email", `${full_name}@${domain}`);
        addChannel(contactId, "linkedin", "person_profile", `linkedin.com/in/${full_name}-${number}`);
      }
      if (source === "customs") {
        const record = { source_channel: source, record_key: word, first_seen_at: time, last_seen_at: time };
        db.insert("trade_transactions", { ...record, importer_company_id: company_id });
      }
    }
  }

  // One transaction for all batches spares SQLite a commit for each row.
  db.transaction(() => {
    for (let batch = 0; batch < batches; batch++) writeBatch(batch);
  });
  db.close();
  new LeadDatabase(path).close();
}

-- A file from before search batches, map columns, the trash and full text. Tables that have not changed since,
-- and hold nothing here, are left out.
CREATE TABLE companies (
  id INTEGER PRIMARY KEY, public_id TEXT UNIQUE, name TEXT, normalized_name TEXT, country_code TEXT, province TEXT,
  city TEXT, address TEXT, website_url TEXT, primary_domain TEXT, industry TEXT, description TEXT, founded_on TEXT,
  employee_count INTEGER, logo_url TEXT, lifecycle_status TEXT DEFAULT 'candidate', contact_count INTEGER DEFAULT 0,
  source_count INTEGER DEFAULT 0, followup_count INTEGER DEFAULT 0, last_followup_at INTEGER,
  next_followup_at INTEGER, last_discovered_at INTEGER, created_at INTEGER DEFAULT 1, updated_at INTEGER DEFAULT 1,
  merged_into_id INTEGER REFERENCES companies (id));
CREATE TABLE contacts (
  id INTEGER PRIMARY KEY, public_id TEXT UNIQUE, company_id INTEGER REFERENCES companies (id) ON DELETE CASCADE,
  first_name TEXT, last_name TEXT, full_name TEXT, normalized_name TEXT, occupation TEXT, position TEXT,
  department TEXT, seniority TEXT, country_code TEXT, location TEXT, language TEXT, photo_url TEXT,
  lifecycle_status TEXT, merged_into_id INTEGER REFERENCES contacts (id), last_discovered_at INTEGER,
  created_at INTEGER DEFAULT 1, updated_at INTEGER DEFAULT 1);
CREATE TABLE lead_search_tasks (
  id INTEGER PRIMARY KEY, public_id TEXT UNIQUE, task_key TEXT UNIQUE, conversation_id TEXT, message_id TEXT,
  loop_id TEXT, user_request TEXT, title TEXT, keyword_text TEXT, keywords_json TEXT, region_label TEXT,
  country_code TEXT, latitude REAL, longitude REAL, status TEXT, run_count INTEGER DEFAULT 0,
  company_count INTEGER DEFAULT 0, contact_count INTEGER DEFAULT 0, trade_count INTEGER DEFAULT 0,
  started_at INTEGER, completed_at INTEGER, updated_at INTEGER);
CREATE TABLE discovery_runs (
  id INTEGER PRIMARY KEY, public_id TEXT UNIQUE, tool_name TEXT, source_channel TEXT, query_json TEXT,
  raw_artifact_path TEXT, status TEXT, error_message TEXT, company_count INTEGER DEFAULT 0,
  contact_count INTEGER DEFAULT 0, trade_count INTEGER DEFAULT 0, started_at INTEGER, completed_at INTEGER);
CREATE TABLE source_records (
  id INTEGER PRIMARY KEY, run_id INTEGER REFERENCES discovery_runs (id) ON DELETE CASCADE, record_index INTEGER,
  record_kind TEXT, source_channel TEXT, source_external_id TEXT, record_fingerprint TEXT,
  company_id INTEGER REFERENCES companies (id), contact_id INTEGER REFERENCES contacts (id), resolution_status TEXT,
  match_score REAL, payload_json TEXT, observed_at INTEGER);
CREATE TABLE lead_auto_development_campaigns (
  id INTEGER PRIMARY KEY, public_id TEXT UNIQUE, selection_id INTEGER, title TEXT, status TEXT, created_at INTEGER,
  updated_at INTEGER);
CREATE TABLE lead_auto_development_drafts (
  company_id INTEGER UNIQUE REFERENCES companies (id) ON DELETE CASCADE, job_id INTEGER, language TEXT,
  recipient_name TEXT, recipient_email TEXT, subject TEXT, body TEXT, rationale TEXT, status TEXT,
  updated_at INTEGER);

INSERT INTO companies (id, public_id, name, normalized_name, city, lifecycle_status, merged_into_id) VALUES
  (1, 'sofa', 'Sofa World', 'sofa world', NULL, 'candidate', NULL),
  (2, 'table', 'Table Town', 'table town', 'Bonn', 'quoted', NULL),
  (3, 'shelved', 'Shelved', 'shelved', NULL, 'archived', NULL),
  (4, 'merged', 'Merged', 'merged', NULL, 'archived', 1);
INSERT INTO contacts (id, public_id, company_id, full_name) VALUES (1, 'eva', 1, 'Eva'), (2, 'tom', 1, 'Tom');

-- The first two runs belong to one turn of the conversation whose folder stands for {folder}.
INSERT INTO discovery_runs
  (id, public_id, tool_name, source_channel, query_json, raw_artifact_path, status, company_count, started_at, completed_at)
VALUES
  (1, 'run-1', 'tavo_map_pro', 'map', '{"keyword":"sofas","lat":30.2,"lng":-97.7}', '{folder}/results/call-1.txt', 'completed', 1, 100, 110),
  (2, 'run-2', 'contact_by_domain', 'decision_maker', '{"domain":"sofa.us"}', '{folder}/results/call-2.txt', 'completed', 1, 200, 210),
  (3, 'run-3', 'tavo_map_pro', 'map', 'not JSON', '/nowhere/results/call-3.txt', 'completed', 2, 300, 310),
  (4, 'run-4', 'tavo_search_pro', 'yellow_page', '{}', NULL, 'running', 0, 400, NULL);
INSERT INTO source_records (run_id, record_index, record_kind, source_channel, company_id, contact_id, observed_at, payload_json)
VALUES
  (1, 0, 'company', 'map', 1, NULL, 100,
    '{"Address":"1 Main St, Austin, TX 78701","Rating":3,"Lat":null,"Phone":"512 555 0100; 512 555 0101","PlaceId":"P1"}'),
  (3, 0, 'company', 'map', 1, NULL, 300, '{"Address":" ","Rating":"4.5","Types":["store","furniture"]}'),
  (3, 1, 'company', 'map', 2, NULL, 300, '{"Country":"Germany"}'),
  (2, 0, 'contact', 'decision_maker', 1, 1, 200, '{"occupation":"","headline":"Buys sofas"}'),
  (2, 1, 'contact', 'decision_maker', 1, 2, 200, '{"headline":"Outdated"}'),
  (2, 2, 'contact', 'decision_maker', 1, 2, 201, '{}');
PRAGMA user_version = 5;

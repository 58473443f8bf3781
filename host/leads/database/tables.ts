// The tables of a new lead file. Times (`…_at`) are milliseconds since the epoch. Rows refer to each other by row id;
// the rest of the program knows them only by `public_id`. Tables, indexes and views call no function of this program,
// so that any SQLite program can read a backup.

const SEARCHES = `
  CREATE TABLE IF NOT EXISTS lead_search_tasks (
    id INTEGER PRIMARY KEY,
    public_id TEXT NOT NULL UNIQUE,
    task_key TEXT NOT NULL UNIQUE,
    conversation_id TEXT,
    message_id TEXT,
    loop_id TEXT,
    user_request TEXT,
    title TEXT NOT NULL,
    keyword_text TEXT,
    keywords_json TEXT,
    region_label TEXT,
    country_code TEXT,
    latitude REAL,
    longitude REAL,
    status TEXT NOT NULL,
    run_count INTEGER NOT NULL DEFAULT 0,
    company_count INTEGER NOT NULL DEFAULT 0,
    contact_count INTEGER NOT NULL DEFAULT 0,
    trade_count INTEGER NOT NULL DEFAULT 0,
    started_at INTEGER NOT NULL,
    completed_at INTEGER,
    updated_at INTEGER NOT NULL,
    merged_into_id INTEGER REFERENCES lead_search_tasks (id),
    deleted_at INTEGER,
    deletion_reason TEXT,
    cleanup_job_id TEXT
  );
  CREATE TABLE IF NOT EXISTS discovery_runs (
    id INTEGER PRIMARY KEY,
    public_id TEXT NOT NULL UNIQUE,
    task_id INTEGER REFERENCES lead_search_tasks (id),
    tool_name TEXT NOT NULL,
    source_channel TEXT NOT NULL,
    status TEXT NOT NULL,
    company_count INTEGER NOT NULL DEFAULT 0,
    contact_count INTEGER NOT NULL DEFAULT 0,
    trade_count INTEGER NOT NULL DEFAULT 0,
    started_at INTEGER NOT NULL,
    completed_at INTEGER,
    error_message TEXT,
    raw_artifact_path TEXT,
    query_json TEXT
  );
  CREATE TABLE IF NOT EXISTS source_records (
    id INTEGER PRIMARY KEY,
    run_id INTEGER NOT NULL REFERENCES discovery_runs (id) ON DELETE CASCADE,
    record_index INTEGER NOT NULL,
    record_kind TEXT NOT NULL,
    source_channel TEXT NOT NULL,
    source_external_id TEXT,
    record_fingerprint TEXT,
    company_id INTEGER REFERENCES companies (id),
    contact_id INTEGER REFERENCES contacts (id),
    resolution_status TEXT,
    match_score REAL,
    observed_at INTEGER NOT NULL,
    payload_json TEXT,
    UNIQUE (run_id, record_kind, record_index)
  );`;

const COMPANIES = `
  CREATE TABLE IF NOT EXISTS companies (
    id INTEGER PRIMARY KEY,
    public_id TEXT NOT NULL UNIQUE,
    name TEXT,
    normalized_name TEXT,
    merged_into_id INTEGER REFERENCES companies (id),
    deleted_at INTEGER,
    updated_at INTEGER NOT NULL,
    country_code TEXT,
    province TEXT,
    city TEXT,
    address TEXT,
    website_url TEXT,
    primary_domain TEXT,
    lifecycle_status TEXT NOT NULL DEFAULT 'candidate',
    contact_count INTEGER NOT NULL DEFAULT 0,
    source_count INTEGER NOT NULL DEFAULT 0,
    followup_count INTEGER NOT NULL DEFAULT 0,
    last_followup_at INTEGER,
    next_followup_at INTEGER,
    last_discovered_at INTEGER,
    created_at INTEGER NOT NULL,
    deletion_reason TEXT,
    cleanup_job_id TEXT,
    industry TEXT,
    founded_on TEXT,
    employee_count INTEGER,
    logo_url TEXT,
    latitude REAL,
    longitude REAL,
    categories TEXT,
    rating REAL,
    review_count INTEGER,
    opening_hours_json TEXT,
    map_place_id TEXT,
    map_url TEXT,
    description TEXT
  );
  CREATE TABLE IF NOT EXISTS contacts (
    id INTEGER PRIMARY KEY,
    public_id TEXT NOT NULL UNIQUE,
    company_id INTEGER NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
    first_name TEXT,
    last_name TEXT,
    full_name TEXT,
    normalized_name TEXT,
    occupation TEXT,
    position TEXT,
    department TEXT,
    seniority TEXT,
    country_code TEXT,
    location TEXT,
    language TEXT,
    photo_url TEXT,
    lifecycle_status TEXT NOT NULL DEFAULT 'candidate',
    merged_into_id INTEGER REFERENCES contacts (id),
    last_discovered_at INTEGER,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS entity_channels (
    id INTEGER PRIMARY KEY,
    company_id INTEGER NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
    contact_id INTEGER REFERENCES contacts (id) ON DELETE CASCADE,
    namespace TEXT NOT NULL,
    kind TEXT NOT NULL,
    raw_value TEXT NOT NULL,
    normalized_value TEXT NOT NULL,
    is_primary INTEGER NOT NULL DEFAULT 0,
    is_verified INTEGER NOT NULL DEFAULT 0,
    metadata_json TEXT,
    first_seen_at INTEGER NOT NULL,
    last_seen_at INTEGER NOT NULL
  );`;

const CUSTOMS = `
  CREATE TABLE IF NOT EXISTS trade_transactions (
    id INTEGER PRIMARY KEY,
    source_channel TEXT NOT NULL,
    record_key TEXT NOT NULL,
    source_external_id TEXT,
    importer_name_raw TEXT,
    exporter_name_raw TEXT,
    importer_company_id INTEGER REFERENCES companies (id),
    exporter_company_id INTEGER REFERENCES companies (id),
    trade_date TEXT,
    hs_code TEXT,
    hs_description TEXT,
    product_description TEXT,
    amount REAL,
    currency TEXT,
    quantity REAL,
    quantity_unit TEXT,
    weight REAL,
    weight_unit TEXT,
    origin_country TEXT,
    importer_country TEXT,
    exporter_country TEXT,
    first_seen_at INTEGER NOT NULL,
    last_seen_at INTEGER NOT NULL,
    raw_json TEXT,
    UNIQUE (source_channel, record_key)
  );
  CREATE TABLE IF NOT EXISTS shipping_records (
    id INTEGER PRIMARY KEY,
    source_channel TEXT NOT NULL,
    record_key TEXT NOT NULL,
    source_external_id TEXT,
    billing_no TEXT,
    container_number TEXT,
    importer_name_raw TEXT,
    importer_company_id INTEGER REFERENCES companies (id),
    exporter_name_raw TEXT,
    exporter_company_id INTEGER REFERENCES companies (id),
    shipping_date TEXT,
    vessel_name TEXT,
    flight_no TEXT,
    carrier TEXT,
    transport_type TEXT,
    local_port TEXT,
    foreign_port TEXT,
    origin_country TEXT,
    hs_code TEXT,
    product_description TEXT,
    quantity REAL,
    weight REAL,
    fob REAL,
    cif REAL,
    first_seen_at INTEGER NOT NULL,
    last_seen_at INTEGER NOT NULL,
    raw_json TEXT,
    UNIQUE (source_channel, record_key)
  );
  CREATE TABLE IF NOT EXISTS trade_analysis_snapshots (
    id INTEGER PRIMARY KEY,
    run_id INTEGER NOT NULL REFERENCES discovery_runs (id) ON DELETE CASCADE,
    company_id INTEGER REFERENCES companies (id),
    analysis_type TEXT NOT NULL,
    period_start TEXT,
    period_end TEXT,
    captured_at INTEGER NOT NULL,
    metrics_json TEXT
  );
  CREATE TABLE IF NOT EXISTS lead_customs_candidates (
    id INTEGER PRIMARY KEY,
    public_id TEXT NOT NULL UNIQUE,
    run_id INTEGER NOT NULL REFERENCES discovery_runs (id) ON DELETE CASCADE,
    source_index INTEGER NOT NULL,
    company_name TEXT NOT NULL,
    normalized_name TEXT NOT NULL,
    role TEXT NOT NULL,
    country_code TEXT,
    province TEXT,
    city TEXT,
    address TEXT,
    external_id TEXT,
    status TEXT NOT NULL DEFAULT 'pending',
    created_at INTEGER NOT NULL,
    company_id INTEGER REFERENCES companies (id) ON DELETE SET NULL,
    evidence_json TEXT,
    UNIQUE (run_id, normalized_name, role)
  );`;

const FOLLOWUPS_AND_SELECTIONS = `
  CREATE TABLE IF NOT EXISTS followup_activities (
    id INTEGER PRIMARY KEY,
    public_id TEXT NOT NULL UNIQUE,
    company_id INTEGER NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
    contact_id INTEGER REFERENCES contacts (id) ON DELETE SET NULL,
    activity_type TEXT NOT NULL,
    direction TEXT NOT NULL DEFAULT 'outbound',
    result TEXT,
    summary TEXT NOT NULL,
    next_action TEXT,
    occurred_at INTEGER NOT NULL,
    created_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS followup_tasks (
    id INTEGER PRIMARY KEY,
    public_id TEXT NOT NULL UNIQUE,
    company_id INTEGER NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
    contact_id INTEGER REFERENCES contacts (id) ON DELETE SET NULL,
    activity_id INTEGER REFERENCES followup_activities (id) ON DELETE SET NULL,
    task_type TEXT NOT NULL,
    title TEXT NOT NULL,
    due_at INTEGER NOT NULL,
    status TEXT NOT NULL DEFAULT 'pending',
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS lead_selection_sets (
    id INTEGER PRIMARY KEY,
    public_id TEXT NOT NULL UNIQUE,
    title TEXT,
    task_id INTEGER REFERENCES lead_search_tasks (id) ON DELETE SET NULL,
    company_count INTEGER NOT NULL DEFAULT 0,
    created_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS lead_selection_items (
    selection_id INTEGER NOT NULL REFERENCES lead_selection_sets (id) ON DELETE CASCADE,
    company_id INTEGER NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
    created_at INTEGER NOT NULL,
    UNIQUE (selection_id, company_id)
  );`;

const OUTREACH = `
  CREATE TABLE IF NOT EXISTS lead_auto_development_campaigns (
    id INTEGER PRIMARY KEY,
    public_id TEXT NOT NULL UNIQUE,
    selection_id INTEGER NOT NULL REFERENCES lead_selection_sets (id),
    title TEXT NOT NULL,
    status TEXT NOT NULL,
    send_mode TEXT NOT NULL DEFAULT 'review_first',
    workflow_json TEXT NOT NULL DEFAULT '[]',
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS lead_auto_development_jobs (
    id INTEGER PRIMARY KEY,
    public_id TEXT NOT NULL UNIQUE,
    campaign_id INTEGER NOT NULL REFERENCES lead_auto_development_campaigns (id) ON DELETE CASCADE,
    company_id INTEGER NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
    status TEXT NOT NULL,
    attempt INTEGER NOT NULL DEFAULT 0,
    conversation_id TEXT,
    error_message TEXT,
    started_at INTEGER,
    completed_at INTEGER,
    updated_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS lead_auto_development_drafts (
    company_id INTEGER NOT NULL UNIQUE REFERENCES companies (id) ON DELETE CASCADE,
    job_id INTEGER NOT NULL REFERENCES lead_auto_development_jobs (id) ON DELETE CASCADE,
    language TEXT NOT NULL,
    recipient_name TEXT,
    recipient_email TEXT,
    subject TEXT NOT NULL,
    body TEXT NOT NULL,
    rationale TEXT,
    status TEXT NOT NULL DEFAULT 'draft',
    sent_at INTEGER,
    is_unconfirmed INTEGER NOT NULL DEFAULT 0,
    updated_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS lead_enriched_company_profiles (
    company_id INTEGER NOT NULL UNIQUE REFERENCES companies (id) ON DELETE CASCADE,
    profile_json TEXT NOT NULL,
    primary_product_name TEXT,
    primary_product_image_url TEXT,
    primary_product_source_url TEXT,
    updated_at INTEGER NOT NULL
  );`;

const TRASH = `
  CREATE TABLE IF NOT EXISTS lead_cleanup_jobs (
    id INTEGER PRIMARY KEY,
    public_id TEXT NOT NULL UNIQUE,
    rules_json TEXT NOT NULL,
    affected_companies INTEGER NOT NULL DEFAULT 0,
    affected_tasks INTEGER NOT NULL DEFAULT 0,
    status TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    restored_at INTEGER
  );
  CREATE TABLE IF NOT EXISTS lead_cleanup_job_items (
    job_id INTEGER NOT NULL REFERENCES lead_cleanup_jobs (id),
    entity_kind TEXT NOT NULL,
    entity_id INTEGER NOT NULL,
    entity_public_id TEXT NOT NULL,
    reason TEXT NOT NULL,
    created_at INTEGER NOT NULL
  );`;

export const TABLES = [SEARCHES, COMPANIES, CUSTOMS, FOLLOWUPS_AND_SELECTIONS, OUTREACH, TRASH].join("");

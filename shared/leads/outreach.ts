/**
 * "review_first": the user sends every draft himself. "auto_send_safe": the agent may send a draft that passes all
 * checks.
 */
export type OutreachSendMode = "review_first" | "auto_send_safe";

export type OutreachJobStatus = "queued" | "running" | "completed" | "needs_review" | "failed" | "cancelled";

/** A campaign "needs_review" when it has ended with a failed job. */
export type OutreachCampaignStatus =
  "queued" | "running" | "paused" | "cancelled" | "completed" | "needs_review";

export type OutreachCampaignAction = "pause" | "resume" | "cancel";

/** "unconfirmed": the mail may have been sent, and only the user can find out. */
export type OutreachDraftStatus = "draft" | "sent" | "unconfirmed";

export interface OutreachCampaign {
  id: string;
  selectionId: string;
  title: string;
  status: OutreachCampaignStatus;
  sendMode: OutreachSendMode;
  /** All jobs of the campaign. The other counts leave out cancelled ones. */
  total: number;
  queued: number;
  running: number;
  completed: number;
  needsReview: number;
  failed: number;
  createdAt: number;
  updatedAt: number;
  jobs: OutreachJob[];
}

/** The research and the mail for one company of a campaign. */
export interface OutreachJob {
  id: string;
  campaignId: string;
  companyId: string;
  companyName: string;
  status: OutreachJobStatus;
  attempt: number;
  conversationId: string | null;
  /** Why the job has failed, or why the user has to review it. */
  error: string | null;
  startedAt: number | null;
  completedAt: number | null;
  updatedAt: number;
}

export interface OutreachDraftEdit {
  recipientName: string | null;
  recipientEmail: string | null;
  subject: string;
  body: string;
}

export interface OutreachDraft extends OutreachDraftEdit {
  language: string;
  rationale: string | null;
}

export interface StoredOutreachDraft extends OutreachDraft {
  jobId: string;
  status: OutreachDraftStatus;
  sentAt: number | null;
  /** When the latest outreach mail to the company was sent, according to the company's follow-ups. */
  lastMailAt: number | null;
  /** The company is lost as a customer or has declined an offer, so it may have asked for no more mail. */
  hasDeclined: boolean;
  updatedAt: number;
}

/**
 * Identifies a draft in the state in which somebody has read it. With this the host notices if the draft was changed or
 * replaced since.
 */
export type OutreachDraftVersion = Pick<StoredOutreachDraft, "jobId" | "status" | "updatedAt">;

export interface EnrichedCompanyProfile {
  companySummary: string;
  businessType: string | null;
  foundedYear: string | null;
  employeeRange: string | null;
  headquarters: string | null;
  buyerProfile: string | null;
  targetMarkets: string[];
  purchaseSignals: string[];
  painPoints: string[];
  valuePropositions: string[];
  tags: string[];
  mainProducts: { name: string; category?: string; description?: string }[];
  confidence: "low" | "medium" | "high";
  /** `field` is the member of this profile that the entry supports. */
  evidence: { field: string; sourceUrl: string | null; note?: string }[];
}

export interface PrimaryProduct {
  name: string;
  imageUrl: string | null;
  sourceUrl: string | null;
}

/**
 * The profile that the database has for a company. If it can't be read, all members of `EnrichedCompanyProfile` are
 * missing.
 */
export interface StoredCompanyProfile extends Partial<EnrichedCompanyProfile> {
  primaryProduct: PrimaryProduct | null;
  updatedAt: number;
}

/** What the agent has prepared for one company: a profile, and the draft of a mail. */
export interface OutreachResult {
  jobId: string;
  companyId: string;
  profile: EnrichedCompanyProfile;
  primaryProduct: PrimaryProduct | null;
  draft: OutreachDraft;
  /** The agent is unsure of key facts or of the recipient. */
  needsReview: boolean;
}

/** The most companies of one outreach. A single message has to name them all to the model. */
export const MOST_OUTREACH_COMPANIES = 300;

/** A mail that the agent is about to send. */
export interface OutreachSendRequest {
  /** Everybody in `to`, `cc` and `bcc`. */
  recipients: string[];
  subject: string;
  /** The mail's text as its recipient reads it. HTML becomes plain text, with the address of each link. */
  text: string;
  hasHtml: boolean;
  hasAttachments: boolean;
  /** One of the recipients has had a mail from the user before, on whatever subject. */
  isToKnown: boolean;
}

/** The outreach draft that a mail sends. */
export interface MailedDraft {
  jobId: string;
  companyId: string;
  /**
   * All mails that send this draft have the same key until one has been sent, so that the customer gets it only once.
   */
  sendKey: string;
}

/** The customer database's part in sending a mail: it checks the mail before and notes it afterwards. */
export interface CustomerMails {
  /**
   * Returns the conversation's outreach draft that the mail sends, if it sends one. An automatic mail, about which the
   * user is not asked, is rejected if it fails a check; the reason tells why he has to send it himself. After the user
   * has edited the draft, the first mail that differs from it is rejected, too, so that the agent learns of his
   * changes.
   */
  admit(
    conversationId: string,
    mail: OutreachSendRequest,
    isAutomatic: boolean,
  ): Promise<MailedDraft | undefined>;
  /** Call this once the draft's mail has been sent, or may have been sent. It never fails. */
  noteSent(draft: MailedDraft, isUnconfirmed: boolean): Promise<void>;
}

/** What must be known about an outreach job to judge whether its mail may be sent. */
export interface OutreachSendContext {
  jobId: string;
  companyId: string;
  /** When the company was moved to the trash; null if it was not. */
  trashedAt: number | null;
  hasDeclined: boolean;
  sendMode: OutreachSendMode;
  jobStatus: OutreachJobStatus;
  /** This member and the next three are null when the job has no draft. */
  recipientEmail: string | null;
  draftStatus: OutreachDraftStatus | null;
  draftSubject: string | null;
  draftBody: string | null;
  /** When the latest outreach mail to the company was sent, according to the company's follow-ups. */
  lastMailAt: number | null;
  primaryDomain: string | null;
  websiteUrl: string | null;
  profileConfidence: string | null;
  evidenceCount: number;
  /** The draft goes to an address that is marked as verified in the company's data. */
  recipientVerified: boolean;
}

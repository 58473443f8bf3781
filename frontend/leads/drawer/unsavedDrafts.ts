import { create } from "zustand";
import type { OutreachDraftEdit } from "../../../shared/leads/outreach.ts";
import type { FollowupDraft } from "./FollowupsTab.tsx";

interface UnsavedDrafts {
  /** By the company. */
  followups: Record<string, FollowupDraft>;
  /** By the outreach job whose mail they change. */
  mails: Record<string, Partial<OutreachDraftEdit>>;
}

/** What the user has typed about companies and not saved. It outlives the drawer, and a look at another page. */
export const useUnsavedDrafts = create<UnsavedDrafts>()(() => ({ followups: {}, mails: {} }));

const { setState } = useUnsavedDrafts;

export function keepFollowup(companyId: string, draft: FollowupDraft): void {
  setState(({ followups }) => ({ followups: { ...followups, [companyId]: draft } }));
}

export function keepMail(jobId: string, edits: Partial<OutreachDraftEdit>): void {
  setState(({ mails }) => ({ mails: { ...mails, [jobId]: edits } }));
}

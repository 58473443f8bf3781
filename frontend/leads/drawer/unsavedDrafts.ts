import { create } from "zustand";
import type { OutreachDraftEdit } from "../../../shared/leads/outreach.ts";
import { once } from "../../../shared/once.ts";
import { KeptRecords } from "../../shell/KeptRecords.ts";
import { onFlush } from "../../shell/pageLifecycle.ts";

export const DEFAULT_FOLLOWUP_DRAFT = {
  activityType: "email",
  result: "pending",
  summary: "",
  nextAction: "",
  /**
   * A day, or a day and time, in local time and as a date field writes it, such as "2026-03-01". Until the user changes
   * it, it is the one that is stored with the company.
   */
  nextFollowupAt: undefined as string | undefined,
};

export type FollowupDraft = typeof DEFAULT_FOLLOWUP_DRAFT;

export function isBegun({ summary, nextAction, nextFollowupAt }: FollowupDraft): boolean {
  return Boolean(summary.trim() || nextAction.trim() || nextFollowupAt !== undefined);
}

/** The outreach mail with the user's unsaved changes. */
export interface ChangedMail extends OutreachDraftEdit {
  /** The `updatedAt` of the stored draft that the user began to change. */
  updatedAt: number;
}

interface UnsavedDrafts {
  followups: Record<string, FollowupDraft>;
  mails: Record<string, ChangedMail>;
}

/**
 * What the user has typed about companies but not saved, by company id. It is still there when he comes back from
 * another page and, thanks to `keepUnsavedDrafts`, when the program starts again.
 */
export const useUnsavedDrafts = create<UnsavedDrafts>()(() => ({ followups: {}, mails: {} }));

const { getState, setState } = useUnsavedDrafts;

export function keepFollowup(companyId: string, draft: FollowupDraft): void {
  setState(({ followups }) => ({ followups: { ...followups, [companyId]: draft } }));
  keep(companyId);
}

export function keepMail(companyId: string, mail: ChangedMail): void {
  setState(({ mails }) => ({ mails: { ...mails, [companyId]: mail } }));
  keep(companyId);
}

export function forgetMail(companyId: string): void {
  setState(({ mails: { [companyId]: _, ...mails } }) => ({ mails }));
  keep(companyId);
}

interface KeptDrafts {
  companyId: string;
  followup?: FollowupDraft;
  mail?: ChangedMail;
}

const keptDrafts = new KeptRecords<KeptDrafts>({
  folder: "unsaved-customer-texts",
  keyOf: ({ companyId }) => companyId,
  read: async (companyId) => unsavedOf(companyId),
});

function unsavedOf(companyId: string): KeptDrafts | undefined {
  const { followups, mails } = getState();
  const [followup, mail] = [followups[companyId], mails[companyId]];
  const begun = followup && isBegun(followup) ? followup : undefined;
  return begun || mail ? { companyId, followup: begun, mail } : undefined;
}

function keep(companyId: string): void {
  if (unsavedOf(companyId)) keptDrafts.keepSoon(companyId);
  else void keptDrafts.keepNow(companyId);
}

/** Restores the unsaved texts of the last session, and saves those of this one when the window closes. */
export const keepUnsavedDrafts = once((): void => {
  onFlush(() => {
    const { followups, mails } = getState();
    const companyIds = new Set([...Object.keys(followups), ...Object.keys(mails)]);
    return Promise.all([...companyIds].map((companyId) => keptDrafts.keepNow(companyId)));
  });
  void keptDrafts.restore(({ companyId, followup, mail }) =>
    // The stored texts come first, so that what the user has typed since the start replaces them.
    setState(({ followups, mails }) => ({
      followups: followup ? { [companyId]: followup, ...followups } : followups,
      mails: mail ? { [companyId]: mail, ...mails } : mails,
    })),
  );
});

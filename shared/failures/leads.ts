/** What users read when an action on customers is refused, because things have changed while they looked. */
export const leadFailures = {
  "leads.resultsChanged": [
    "符合条件的企业现在是 {count} 家，与所选的不同，因此什么都没有做。请核对后再试",
    "{count} companies match by now, and not those that you chose, so nothing was done. Check them and try again",
  ],
  "leads.draftChanged": [
    "这封开发信在此期间已被修改或发出，因此没有保存，也没有发送。请先核对现在的状态",
    "This mail has been changed or sent in the meantime, so nothing was saved or sent. See how it stands now",
  ],
} as const;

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
  "leads.hasReacted": [
    "{sender} 已来信[（{words}）]，因此没有发送。仍要发送，请再发一次",
    "{sender} has written[ ({words})], so nothing was sent. If it is to leave all the same, send it once more",
  ],
  "leads.fileMissing": [
    "正文说有附件，而从这里发出的开发信不带附件，因此没有发送。请改写，或再发一次照样发出",
    "The text speaks of an attachment, and mail from here has none, so nothing was sent. Change it, or send it once more as it is",
  ],
} as const;

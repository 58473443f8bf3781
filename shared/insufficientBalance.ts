const signs = [
  /insufficient[\s_-]*(balance|quota|credit|fund)/,
  /(balance|quota|credits?)\b.*\b(insufficient|exhausted|exceeded|used up|too low)/,
  /exceeded your current quota|payment required|billing_hard_limit|\b402\b/,
  /arrear|overdue|good standing/,
  /(余额|额度|配额).*(不足|用完|用尽|耗尽)|欠费|预扣费/,
];

/** Whether a model provider's failure text says that the account has no money or quota left. */
export function isInsufficientBalance(message: string): boolean {
  const lowerCase = message.toLowerCase();
  return signs.some((sign) => sign.test(lowerCase));
}

const QUOTA_PER_USD = 500_000;
const RMB_PER_USD = 7.2;

const grouped = new Intl.NumberFormat("zh-CN");

function quotaToRmb(quota: number): number {
  return (quota / QUOTA_PER_USD) * RMB_PER_USD;
}

export function formatRmb(quota: number): string {
  return `¥${quotaToRmb(quota).toFixed(2)}`;
}

/** A recharge or deduction in yuan, with its sign in front. */
export function formatRechargeRmb(quota: number): string {
  return (quota < 0 ? "−" : "+") + formatRmb(Math.abs(quota));
}

export function formatNumber(value: number): string {
  return grouped.format(value);
}

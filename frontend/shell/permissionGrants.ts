const DAY_MS = 24 * 3_600_000;

interface ExpiringGrant {
  /** Milliseconds since 1970; a grant without it holds for good. */
  expiresAt?: number | null;
}

/** When a grant that the user gives now expires. Only those for "24h" do. */
export function calculateExpiresAt(duration: string): number | undefined {
  return duration === "24h" ? Date.now() + DAY_MS : undefined;
}

export function cleanupExpiredGrants<Grant extends ExpiringGrant>(
  grants: Record<string, Grant>,
): Record<string, Grant> {
  const now = Date.now();
  return Object.fromEntries(
    Object.entries(grants).filter(([, { expiresAt }]) => !expiresAt || expiresAt > now),
  );
}

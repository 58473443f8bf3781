const DAY_MS = 24 * 3_600_000;

interface ExpiringGrant {
  /** Milliseconds since 1970; a grant without it holds for good. */
  expiresAt?: number | null;
}

/** The time at which a grant that is given now expires. Only grants for "24h" expire. */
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

export const LIFECYCLE_STATUSES = ["candidate", "following", "qualified", "quoted", "won", "lost"] as const;

/** How far a sale to a company has come. Every company begins as "candidate". */
export type LifecycleStatus = (typeof LIFECYCLE_STATUSES)[number];

export function isLifecycleStatus(value: unknown): value is LifecycleStatus {
  return LIFECYCLE_STATUSES.includes(value as LifecycleStatus);
}

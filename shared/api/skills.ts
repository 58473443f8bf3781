import type { SkillDiscoveryBatch } from "../skills/SkillDefinition.ts";
import { route } from "./route.ts";

/** The size in bytes that a skill package may have. Encoded in Base64, it still fits into one request to the API. */
export const MAX_ARCHIVE_SIZE = 30 * 2 ** 20;

export const discoverSkillFiles = route<{ workspacePath?: string | null }, SkillDiscoveryBatch>(
  "POST",
  "/skills/discover-files",
);

/** Downloads a skill package, but only from the skill catalogue and the maker's site. */
export const downloadSkill = route<{ url: string }, { base64: string; contentType: string }>(
  "GET",
  "/skills/download",
);

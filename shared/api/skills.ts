import type { SkillDiscoveryBatch } from "../skills/SkillDefinition.ts";
import { route } from "./route.ts";

/** In bytes. As base64 a package of this size still passes the API. */
export const MAX_ARCHIVE_SIZE = 30 * 2 ** 20;

export const discoverSkillFiles = route<{ workspacePath?: string | null }, SkillDiscoveryBatch>(
  "POST",
  "/skills/discover-files",
);

/** Only from the catalogue and the maker's site. */
export const downloadSkill = route<{ url: string }, { base64: string; contentType: string }>(
  "GET",
  "/skills/download",
);

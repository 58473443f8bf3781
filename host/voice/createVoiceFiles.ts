import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { VOICE_FILES, VOICE_FILES_PATH } from "../../shared/voiceFiles.ts";
import { ApiFailure } from "../api/ApiFailure.ts";
import type { HostDomain } from "../api/HostDomain.ts";

/** Serves the model with which pages tell speech from noise, and the program that runs it. */
export function createVoiceFiles({ pagesFolder }: { pagesFolder: string }): HostDomain {
  return {
    routes(api) {
      for (const name of VOICE_FILES) {
        api.get(`${VOICE_FILES_PATH}/${name}`, async (_request, reply) => {
          const file = await readFile(join(pagesFolder, "vad", name)).catch(() => undefined);
          if (!file) throw new ApiFailure("NOT_FOUND", `${name} is missing`, 404);
          return reply.type("application/octet-stream").send(file);
        });
      }
    },
  };
}

/*
 * Binds the calls that list, replace and edit projects to the repository. Both writing calls run
 * under the code INVALID_PARAMS with status 400; the listing does not.
 */
import type { FastifyInstance } from "fastify";
import { listProjects, replaceProjects, updateProject } from "../../../shared/api/projects.ts";
import { failingAs } from "../../api/ApiFailure.ts";
import { handle } from "../../api/handle.ts";
import type { ProjectRegistryRepository } from "./ProjectRegistryRepository.ts";

export function projectRoutes(projects: ProjectRegistryRepository) {
  return (api: FastifyInstance): void => {
    handle(api, listProjects, () => projects.list());
    handle(api, replaceProjects, (input) => {
      return failingAs("INVALID_PARAMS", () => projects.replace(input.projects), 400);
    });
    // The id is split off, so `members` holds the rest of the input.
    handle(api, updateProject, async ({ id, ...members }) => {
      await failingAs("INVALID_PARAMS", () => projects.edit(id as string, members), 400);
      return { ok: true };
    });
  };
}

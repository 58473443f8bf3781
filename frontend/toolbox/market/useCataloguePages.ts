import { useCallback, useEffect, useRef, useState } from "react";
import { failureText } from "../../shell/toasts/showFailure.ts";
import {
  SKILL_HUB_PAGE_SIZE,
  type SkillHubQuery,
  type SkillHubSkill,
  skillHubClient,
} from "./skillHubClient.ts";

const TYPING_REST_MS = 250;

interface Pages {
  skills: SkillHubSkill[];
  /** The last page that has arrived. */
  page: number;
  hasMore: boolean;
  isLoading: boolean;
  error?: string;
}

const nothingYet: Pages = { skills: [], page: 0, hasMore: false, isLoading: true };

/** The skills that the catalogue finds, page by page. Answers to earlier requests are dropped. */
export function useCataloguePages({ keyword, category, sortBy }: SkillHubQuery) {
  const [pages, setPages] = useState(nothingYet);
  const latestRequest = useRef(0);

  const loadAfter = useCallback(
    async (before: Pages) => {
      const request = ++latestRequest.current;
      const page = before.page + 1;
      setPages({ ...before, isLoading: true, error: undefined });
      const after = await skillHubClient.listSkills(page, { keyword, category, sortBy }).then(
        ({ total, skills }) => ({
          // If the ranking has changed between two requests, a skill may be on both pages. It is listed once.
          skills: [...new Map([...before.skills, ...skills].map((skill) => [skill.slug, skill])).values()],
          page,
          hasMore: page * SKILL_HUB_PAGE_SIZE < total,
        }),
        (error) => ({ ...before, error: failureText(error) }),
      );
      if (request === latestRequest.current) setPages({ ...after, isLoading: false });
    },
    [keyword, category, sortBy],
  );

  useEffect(() => {
    setPages(nothingYet);
    const rest = setTimeout(() => loadAfter(nothingYet), keyword ? TYPING_REST_MS : 0);
    return () => {
      clearTimeout(rest);
      latestRequest.current++;
    };
  }, [loadAfter, keyword]);

  return {
    ...pages,
    loadMore: useCallback(() => loadAfter({ ...pages, error: undefined }), [loadAfter, pages]),
  };
}

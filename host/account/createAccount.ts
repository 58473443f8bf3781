import { CAPTCHA_FRAME_PATH } from "../../shared/api/account.ts";
import { ApiFailure } from "../api/ApiFailure.ts";
import type { HostDomain } from "../api/HostDomain.ts";
import { captchaDocument } from "./captchaDocument.ts";

/** The page talks to the account service itself. The host only serves the captcha, in a document of its own. */
export function createAccount(accountService: string | undefined): HostDomain {
  return {
    routes: (api) =>
      void api.get(CAPTCHA_FRAME_PATH, (_request, reply) => {
        if (!accountService) throw new ApiFailure("NOT_FOUND", "There is no account service", 404);
        const { html, policy } = captchaDocument(accountService);
        reply.header("Content-Security-Policy", policy).type("text/html; charset=utf-8").send(html);
      }),
  };
}

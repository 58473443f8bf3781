import { expect, test } from "vitest";
import { PROFILE_KINDS, socialHref, uniqueChannels } from "./links.ts";

test("a social page shows once however it is written, and one handle counts on each platform", () => {
  const channels = [
    { namespace: "twitter", value: "@acme" },
    { namespace: "twitter", value: "https://x.com/acme/" },
    { namespace: "instagram", value: "@acme" },
    { namespace: "unknown", value: "no-link" },
  ].map((channel) => ({ ...channel, kind: "social" }));
  expect(uniqueChannels(channels, PROFILE_KINDS).map(socialHref)).toEqual([
    "https://x.com/acme",
    "https://www.instagram.com/acme",
  ]);
});

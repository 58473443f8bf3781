import { expect, test } from "vitest";
import { parseServices } from "./services.ts";

test.each([
  ["https://hub.example.com/api/v2/", "https://hub.example.com/api/v2"],
  [" http://127.0.0.1:8080 ", "http://127.0.0.1:8080"],
  ["http://hub.example.com", undefined],
  ["http://127.0.0.1.example.com", undefined],
  ["http://127.0.0.1:80@example.com", undefined],
  ["https://hub.example.com/?key=1", undefined],
  ["hub.example.com", undefined],
])("the variable's %j holds over the build's address and gives %j", (address, taken) => {
  const built = { skillHub: "https://built.example.com", site: "https://example.com" };
  expect(parseServices(built, { TAVOAGENT_SKILL_HUB_BASE_URL: address })).toEqual({
    services: { site: built.site, skillHub: taken },
    refused: taken ? [] : ["skillHub"],
  });
});

import { expect, onTestFinished, test, vi } from "vitest";
import { timeFormat } from "./timeFormat.ts";

test("a time is told by the clock of the place that the computer is at", () => {
  onTestFinished(() => void vi.unstubAllEnvs());
  const shown = (zone: string) => {
    vi.stubEnv("TZ", zone);
    return timeFormat("en-GB", { timeStyle: "short" }).format(Date.parse("2027-01-04T08:00Z"));
  };
  expect([shown("Europe/Berlin"), shown("Asia/Shanghai")]).toEqual(["09:00", "16:00"]);
});

// Measures the program's start, beside a bare browser window that opens a static page: until the API has answered the
// page for the first time, and until the user can type.
import { compare } from "./support/compare.ts";
import { timedStarts } from "./support/timedStarts.ts";

const starts = await timedStarts();
const baseline = async () => (await starts.bareWindow()).milliseconds;
try {
  await compare({
    name: "start to the first answer",
    atMost: 1.5,
    product: async () => (await starts.program("answered")).milliseconds,
    baseline,
  });
  let scriptBytes = 0;
  await compare({
    name: "start until the composer takes a key",
    product: async () => {
      const start = await starts.program("typing");
      scriptBytes = start.scriptBytes;
      return start.milliseconds;
    },
    baseline,
  });
  console.log(`         script read until then: ${scriptBytes} bytes`);
} finally {
  starts.close();
}

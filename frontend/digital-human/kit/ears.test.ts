/*
 * Drives `Ears` through a fake speech service and checks what the page is told when two utterances
 * overlap.
 */
import { expect, test } from "vitest";
import type { ListeningHandlers } from "./contract.ts";
import { Ears } from "./Ears.ts";

test("the page knows that somebody goes on while his first words are still recognised", () => {
  const events: string[] = [];
  let handlers: ListeningHandlers | undefined;
  const ears = new Ears({
    speech: {
      synthesize: async () => new Blob(),
      listen: (given) => {
        handlers = given;
        return () => {};
      },
    },
    // Name and payload values become one string, such as "session_voice_input 0". `trim` drops the
    // space that an empty last value would leave.
    emit: (event, payload) => events.push([event, ...Object.values(payload)].join(" ").trim()),
    isEcho: () => false,
    isSpeaking: () => true,
    onChange: () => {},
  });
  ears.open();
  const spoken = { from: 0, to: 1 };
  handlers?.onStart();
  // The second utterance starts before the first has ended, so one is still open after the first
  // `onEnd`.
  handlers?.onStart();
  handlers?.onEnd("write to them", spoken);
  expect(events.slice(-2)).toEqual(["session_send_message write to them", "session_voice_input 0"]);
  handlers?.onEnd("as a draft", spoken);
  expect(events.slice(-2)).toEqual(["session_voice_input -1 as a draft", "session_send_message as a draft"]);
});

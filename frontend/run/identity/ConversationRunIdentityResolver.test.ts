import { expect, test } from "vitest";
import type { ExpertPackage } from "../../../shared/experts.ts";
import type { ConversationExecutionMode } from "../../../shared/run.ts";
import { ChatExpertRoutingPolicy } from "./ChatExpertRoutingPolicy.ts";
import { ConversationRunIdentityResolver } from "./ConversationRunIdentityResolver.ts";

const expert = (name: string, systemPrompt = "You help.", expertId = name) =>
  ({ name, expertId, systemPrompt }) as ExpertPackage;
const experts = [
  expert("Writer"),
  expert("小塔"),
  expert("Writer", "A second one", "writer-2"),
  expert("Mute", " "),
  expert("Resting"),
  expert("Seller", "You sell.", "s1"),
];

const resolve = (mode?: ConversationExecutionMode, known = experts) => {
  const { availableAgents } = new ChatExpertRoutingPolicy().resolve(known, ["Resting"]);
  const { executionMode, agents } = new ConversationRunIdentityResolver().resolve(
    mode,
    known,
    availableAgents,
  );
  return [executionMode, agents.map(({ expertId }) => expertId)];
};

test.each<[string, ConversationExecutionMode | undefined, ExpertPackage[], unknown]>([
  ["no mode", undefined, experts, [{ kind: "general" }, ["小塔", "Writer", "s1"]]],
  ["no default assistant", { kind: "general" }, [expert("Writer")], [{ kind: "general" }, ["Writer"]]],
  [
    "a blank expert",
    { kind: "expert", expertId: " " },
    experts,
    [{ kind: "general" }, ["小塔", "Writer", "s1"]],
  ],
  [
    "an expert known by name",
    { kind: "expert", expertId: "old id", expertName: "Seller" },
    experts,
    [{ kind: "expert", expertId: "s1", expertName: "Seller" }, ["s1"]],
  ],
  [
    "an expert that nobody delegates to",
    { kind: "expert", expertId: "Resting" },
    experts,
    [{ kind: "expert", expertId: "Resting", expertName: "Resting" }, ["Resting"]],
  ],
])("a conversation with %s", (_, mode, known, identity) => {
  expect(resolve(mode, known)).toEqual(identity);
});

test.each([
  ["Gone", /「Gone」|"Gone"/],
  ["Mute", /systemPrompt/],
])("nobody answers in place of the expert %s", (expertId, message) => {
  expect(() => resolve({ kind: "expert", expertId })).toThrow(message);
});

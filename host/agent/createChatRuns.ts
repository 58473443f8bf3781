import { join } from "node:path";
import { RuntimeSettings } from "../../runtime/resources/RuntimeSettings.ts";
import type { RealtimeEventService } from "../api/RealtimeEventService.ts";
import type { Conversations } from "../conversations/createConversations.ts";
import { TodoRefreshReminderPolicy } from "../conversations/todos/TodoRefreshReminderPolicy.ts";
import type { ProductEditionPolicy } from "../edition/editionPolicies.ts";
import type { Models } from "../models/createModels.ts";
import { PrivateJsonFile } from "../models/PrivateJsonFile.ts";
import type { NativeNotificationService } from "../system/NativeNotificationService.ts";
import { screenContextFile } from "./prompt/ProjectContextService.ts";
import { RunPrompts } from "./prompt/RunPrompts.ts";
import type { AgUiRunSessionRegistry } from "./runs/AgUiRunSessionRegistry.ts";
import { BackendChatRunner } from "./runs/BackendChatRunner.ts";
import { ChatRunRequests } from "./runs/ChatRunRequests.ts";
import { ModelRuntimeBridge } from "./sessions/ModelRuntimeBridge.ts";
import { RuntimeAgentSessionHost } from "./sessions/RuntimeAgentSessionHost.ts";
import { DefaultRuntimeCodingSessionFactory } from "./sessions/RuntimeCodingSessionFactory.ts";
import type { SessionAdditionProvider } from "./sessions/SessionAddition.ts";
import { createAllBackendToolSpecs } from "./tools/BackendToolRegistry.ts";
import type { BackendToolProviderEntry } from "./tools/BackendToolSpec.ts";
import { createBackendTools } from "./tools/runtimeTools.ts";
import { ToolResultArtifactRepository } from "./tools/ToolResultArtifactRepository.ts";

export interface AgentContext {
  /** Where the agent runtime keeps its files. */
  agentDirectory: string;
  /** Those under way. */
  runs: AgUiRunSessionRegistry;
  models: Models;
  conversations: Conversations;
  events: RealtimeEventService;
  notifications: NativeNotificationService;
  /** For every call to a model vendor. */
  fetch: typeof fetch;
  edition: ProductEditionPolicy;
  /** Holds what the user has written down for the agent. */
  homeStateDirectory: string;
  /** The tools that other domains give the agent. */
  toolProviders: BackendToolProviderEntry[];
  /** The extensions that other domains give its sessions. */
  sessionAdditions: SessionAdditionProvider[];
}

/** Chat runs, and all that they need. */
export function createChatRuns(context: AgentContext): {
  requests: ChatRunRequests;
  runner: BackendChatRunner;
} {
  const {
    agentDirectory,
    runs,
    models,
    conversations,
    events,
    notifications,
    fetch,
    edition,
    homeStateDirectory,
    toolProviders,
  } = context;
  const settings = new RuntimeSettings(new PrivateJsonFile(join(agentDirectory, "settings.json")));
  const sessions = new RuntimeAgentSessionHost(new DefaultRuntimeCodingSessionFactory(settings));
  const todoReminders = new TodoRefreshReminderPolicy();
  const artifacts = new ToolResultArtifactRepository(conversations.folders);
  const toolServices = { artifacts, todos: conversations.todos, todoReminders };
  const runner = new BackendChatRunner({
    sessions,
    models: new ModelRuntimeBridge({ models, settings, fetch }),
    conversations,
    todoReminders,
    resources: { screenContextFile, skillFolders: [join(agentDirectory, ".memory-engine", "skills")] },
    prompts: new RunPrompts({ edition, homeStateDirectory, todos: conversations.todos }),
    createTools: async (run) =>
      createBackendTools(run, await createAllBackendToolSpecs(run, toolProviders, edition), toolServices),
    sessionAdditions: context.sessionAdditions,
  });
  const { journal } = conversations;
  return {
    requests: new ChatRunRequests({ registry: runs, runner, journal, notifications, events }),
    runner,
  };
}

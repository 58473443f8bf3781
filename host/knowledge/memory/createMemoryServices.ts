import { homedir } from "node:os";
import { createMemoryExtension } from "../../../runtime/extensions/memory/createMemoryExtension.ts";
import { MemoryFiles } from "../../../runtime/extensions/memory/MemoryFiles.ts";
import { MemoryLayout } from "../../../runtime/extensions/memory/MemoryLayout.ts";
import { errorResult, type Tool, textResult } from "../../../runtime/loop/Tool.ts";
import { scanContextFile } from "../../agent/prompt/scanContextFile.ts";
import type { SessionAddition } from "../../agent/sessions/SessionAddition.ts";
import type { BackendToolContext, BackendToolSpec } from "../../agent/tools/BackendToolSpec.ts";
import { messageOf } from "../../api/ApiFailure.ts";
import type { Conversations } from "../../conversations/createConversations.ts";
import { log } from "../../log.ts";
import { KeyedQueues } from "../../storage/KeyedQueues.ts";
import { SerialQueue } from "../../storage/SerialQueue.ts";
import { LegacyMemoryUpgradeService, legacySourceOf } from "./LegacyMemoryUpgradeService.ts";
import {
  LightweightMemoryRuntimeConfiguration,
  memoryConfigurationPath,
  memoryEngineConfiguration,
} from "./LightweightMemoryRuntimeConfiguration.ts";
import { MemoryBrowserService } from "./MemoryBrowserService.ts";
import { searchConversations } from "./searchConversations.ts";
import { VezudaLearningService } from "./VezudaLearningService.ts";

export interface MemoryContext {
  agentDirectory: string;
  conversations: Pick<Conversations, "index" | "journal">;
  /** Gives a run the tool `skill_manage`, which works on the skills in `folder`. */
  manageSkills(run: BackendToolContext, folder: string): Promise<BackendToolSpec>;
}

export function createMemoryServices({ agentDirectory, conversations, manageSkills }: MemoryContext) {
  const home = homedir();
  const settingsFile = memoryConfigurationPath(agentDirectory);
  const layout = new MemoryLayout(agentDirectory, memoryEngineConfiguration(agentDirectory), home);
  const writes = new KeyedQueues();
  const files = new MemoryFiles(writes);
  const legacy = new LegacyMemoryUpgradeService(agentDirectory, layout, files);
  const configuration = new LightweightMemoryRuntimeConfiguration(agentDirectory, legacy);
  const reviews = new SerialQueue();
  const quitting = new AbortController();
  return {
    browser: new MemoryBrowserService(layout, files),
    learning: new VezudaLearningService(layout.lessons, settingsFile, files),

    async prepareRun(run: BackendToolContext): Promise<SessionAddition> {
      const { request } = run;
      // The run goes on without a prepared memory. If another program holds a file, or the disk is full, the user must
      // still get an answer.
      await configuration
        .prepare()
        .catch((error) => log("Memory", "It was not made ready for this run:", messageOf(error)));
      const extension = createMemoryExtension({
        settingsFile,
        home,
        files,
        // The user's workspace, not the session's folder. A conversation without a workspace has that folder to itself,
        // and notes in its project memory would never be read by another conversation.
        workspacePath: request.workspacePath,
        screen: (text) => scanContextFile(text, "memory"),
        isManaged: (entry) => legacySourceOf(entry) !== undefined,
        searchConversations: run.rights.readsMails
          ? (words, limit, signal) =>
              searchConversations(conversations, { words, limit, signal, except: request.conversationId })
          : undefined,
        skillTool: async (folder) => extensionTool(await manageSkills(run, folder)),
        isReadOnly: !run.rights.learns,
        isHidden: !run.rights.hearsMemory,
        inBackground: (review) => void reviews.run(() => review(quitting.signal)),
      });
      return { extensions: [extension], prompt: [] };
    },

    async stop(): Promise<void> {
      quitting.abort();
      await reviews.idle();
      await Promise.all([writes.idle(), legacy.idle()]);
    },
  };
}

/**
 * Turns a tool of the application, which answers with a text, into one of the memory extension. Tools of extensions are
 * not handed on to subagents.
 */
function extensionTool({ name, description, parameters, reach, execute }: BackendToolSpec): Tool {
  return {
    name,
    description,
    parameters,
    reach,
    async execute(_callId, input, signal) {
      const text = await execute(input, signal).then(String, (error) => `Error: ${messageOf(error)}`);
      return text.startsWith("Error:") ? errorResult(text) : textResult(text);
    },
  };
}

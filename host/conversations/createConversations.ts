/*
 * Builds the services that keep conversations on disk and wires them together. Nearly all of them
 * get the same `ConversationFolders`, and the journal, the output resolver and the routes use the
 * same index. The caller supplies the two directories, the projects and the callbacks about runs.
 * It gets back the services, `routes` to register their endpoints, and `stop` to close the
 * journals.
 */
import { join } from "node:path";
import type { HostDomain } from "../api/HostDomain.ts";
import { ConversationFolders } from "./ConversationFolders.ts";
import { ConversationIndexService } from "./journal/ConversationIndexService.ts";
import { ConversationJournalService } from "./journal/ConversationJournalService.ts";
import { journalRoutes } from "./journal/journalRoutes.ts";
import { ScratchWorkspaceReclaimer } from "./journal/ScratchWorkspaceReclaimer.ts";
import { ConversationAttachmentService } from "./outputs/ConversationAttachmentService.ts";
import { ConversationOutputResolver } from "./outputs/ConversationOutputResolver.ts";
import { ConversationOutputSnapshotService } from "./outputs/ConversationOutputSnapshotService.ts";
import { outputRoutes } from "./outputs/outputRoutes.ts";
import type { ProjectRegistryRepository } from "./projects/ProjectRegistryRepository.ts";
import { projectRoutes } from "./projects/projectRoutes.ts";
import { ConversationTodoRepository } from "./todos/ConversationTodoRepository.ts";
import { ConversationTodoService } from "./todos/ConversationTodoService.ts";
import { todoRoutes } from "./todos/todoRoutes.ts";
import { transcriptRoutes } from "./transcripts/transcriptRoutes.ts";
import { RuntimeSessionUsageService } from "./usage/RuntimeSessionUsageService.ts";
import { RuntimeUsageHistoryService } from "./usage/RuntimeUsageHistoryService.ts";
import { usageRoutes } from "./usage/usageRoutes.ts";

interface ConversationsContext {
  dataDirectory: string;
  homeStateDirectory: string;
  projects: ProjectRegistryRepository;
  /**
   * Asked anew whenever the journal service considers compacting a journal or dropping one from
   * its cache. It must answer at once, without a promise.
   */
  isConversationRunning: (conversationId: string) => boolean;
  /**
   * Awaited by `journal.remove` before anything is deleted; if it rejects, the conversation stays.
   * It must not wait for another journal operation on the same conversation, such as a commit:
   * that one would queue behind the removal, and both would wait forever.
   */
  endConversation?: (conversationId: string) => Promise<void>;
}

/** The services for everything that a conversation stores on disk. */
export interface Conversations extends HostDomain {
  folders: ConversationFolders;
  index: ConversationIndexService;
  /**
   * Call its `releaseIdle` after each run, because a conversation's journal file is usually not compacted during a run.
   */
  journal: ConversationJournalService;
  outputs: ConversationOutputResolver;
  todos: ConversationTodoService;
  usage: RuntimeSessionUsageService;
}

export function createConversations(context: ConversationsContext): Conversations {
  const { homeStateDirectory, projects, isConversationRunning } = context;
  // The services must share this instance, because its `deleted` set exists only in memory. With a
  // second one, a late write would not notice the deletion, and the folder it had made again would
  // stay.
  const folders = new ConversationFolders(context.dataDirectory);
  // Reads its file once and then answers from memory. A second instance for the same file would
  // overwrite the changes of this one.
  const index = new ConversationIndexService(folders);
  const workspaces = new ScratchWorkspaceReclaimer(homeStateDirectory);
  const journal = new ConversationJournalService({
    folders,
    index,
    projects,
    workspaces,
    isConversationRunning,
    endConversation: context.endConversation,
  });

  const state = join(homeStateDirectory, "state");
  const todos = new ConversationTodoService(
    new ConversationTodoRepository(join(state, "conversation-todos.json"), join(state, "task-plans.json")),
  );

  // The lookup yields null for an unknown id and for a missing or blank path.
  const resolver = new ConversationOutputResolver(folders, (id) => index.workspacePathOf(id));
  const snapshots = new ConversationOutputSnapshotService(folders);
  const attachments = new ConversationAttachmentService(folders, resolver, snapshots);
  const usage = new RuntimeSessionUsageService(folders);

  return {
    folders,
    index,
    journal,
    outputs: resolver,
    todos,
    usage,
    routes(api) {
      snapshots.sweep();
      journalRoutes(index, journal)(api);
      outputRoutes({ resolver, snapshots, attachments })(api);
      todoRoutes(todos)(api);
      projectRoutes(projects)(api);
      transcriptRoutes(folders)(api);
      usageRoutes(usage, new RuntimeUsageHistoryService(folders))(api);
    },
    // Waits for the journal operations called so far. A commit after this would load its journal
    // into the cache again, and nothing would close it.
    stop: () => journal.close(),
  };
}

import type { ChatConversation } from "../../../shared/conversation.ts";
import { isAutoCreatedScratchWorkspace } from "../../../shared/workspacePaths.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import type { NewConversationOptions } from "../../conversations/chat/conversationActions.ts";
import { useWorkspaceStore } from "../../conversations/workspace/workspaceStore.ts";
import { runBackendChat } from "../../run/backendChat.ts";
import { RunRefusedError } from "../../run/RunRefusedError.ts";
import type { DigitalHumanProduct } from "../products/DigitalHumanProduct.ts";

interface Place extends Pick<NewConversationOptions, "projectId"> {
  workspacePath: string | null;
}

export interface PresentedConversationOptions {
  productId: DigitalHumanProduct["id"];
  /** The conversation to continue. If undefined, the first task begins a new one. */
  conversationId?: string | undefined;
  /** Finds the folder and project for a new conversation. If missing, it gets the folder in which the user works. */
  findPlace?: (() => Promise<Place>) | undefined;
  /** Whether strangers speak to the screen, such as visitors of a trade fair, and not the user. */
  isForVisitors?: boolean | undefined;
  /** Runs a request in place of `runBackendChat`, with the same arguments. */
  runTurn?: typeof runBackendChat | undefined;
}

/** The conversation that a screen presents. Other conversations that run in the program are not shown there. */
export class PresentedConversation {
  readonly #options: PresentedConversationOptions;
  #id: string | undefined;
  #stops = 0;
  #isBusy = false;

  constructor(options: PresentedConversationOptions) {
    this.#options = options;
    this.#id = options.conversationId;
  }

  get id(): string | undefined {
    return this.#id;
  }

  get current(): ChatConversation | undefined {
    return this.#id === undefined ? undefined : useChatStore.getState().conversations[this.#id];
  }

  get isRunning(): boolean {
    return this.current?.status === "running";
  }

  /** Runs a request, like `runBackendChat`. If there is no conversation yet, this begins one. */
  async run(text: string): Promise<void> {
    const { productId: digitalHumanProductId, isForVisitors, runTurn = runBackendChat } = this.#options;
    const stops = this.#stops;
    this.#isBusy = true;
    try {
      // During a long visit the conversation may have been removed from memory.
      if (this.#id !== undefined) await useChatStore.getState().loadConversation(this.#id);
      const id = this.current?.id ?? (await this.#begin(digitalHumanProductId));
      if (stops !== this.#stops) throw new RunRefusedError("stopped", "The task was stopped before it began");
      await runTurn(id, text, {
        digitalHumanProductId,
        origin: { kind: isForVisitors ? "visitor" : "screen" },
      });
    } finally {
      this.#isBusy = false;
    }
  }

  stop(): void {
    this.#stops++;
    const { conversations, cancelStreaming } = useChatStore.getState();
    // While a run is being prepared, the conversation's status is not yet "running".
    if (this.#id !== undefined && (this.#isBusy || this.isRunning)) {
      cancelStreaming(this.#id);
      return;
    }
    // If the user has left the screen during a task and come back, the task still runs in its old conversation. That is
    // the one to stop.
    for (const { id, status, digitalHumanProductId } of Object.values(conversations)) {
      if (status === "running" && digitalHumanProductId === this.#options.productId) cancelStreaming(id);
    }
  }

  async #begin(digitalHumanProductId: string): Promise<string> {
    const { findPlace, isForVisitors } = this.#options;
    const { currentPath } = useWorkspaceStore.getState();
    // A folder that was made for another chat may hold what was said there, which visitors must not see.
    const isOthers = isForVisitors && currentPath && isAutoCreatedScratchWorkspace(currentPath);
    const { workspacePath, projectId } = (await findPlace?.()) ?? {
      workspacePath: isOthers ? null : currentPath,
    };
    const { createConversation } = useChatStore.getState();
    this.#id = createConversation(workspacePath, { digitalHumanProductId, ...(projectId && { projectId }) });
    return this.#id;
  }
}

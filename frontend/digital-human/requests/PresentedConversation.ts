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
  /** The one to go on with; without it the first task begins a new one. */
  conversationId?: string | undefined;
  /** Where a new one belongs; without it in the folder that the user works in. */
  findPlace?: (() => Promise<Place>) | undefined;
  /** Whoever speaks to it is a stranger, and not the user. */
  isForVisitors?: boolean | undefined;
  /** In the place of a task, with the settings of one. */
  runTurn?: typeof runBackendChat | undefined;
}

/** The conversation that a screen presents. Whatever else runs in the program is none of the screen's business. */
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

  /** Like `runBackendChat`. */
  async run(text: string): Promise<void> {
    const { productId: digitalHumanProductId, isForVisitors, runTurn = runBackendChat } = this.#options;
    const stops = this.#stops;
    this.#isBusy = true;
    try {
      // A long visit may have outlasted its place in memory.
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
    // A run is not seen as such while it is being prepared.
    if (this.#id !== undefined && (this.#isBusy || this.isRunning)) {
      cancelStreaming(this.#id);
      return;
    }
    // Whoever has left the screen and come back means the task that he left running there.
    for (const { id, status, digitalHumanProductId } of Object.values(conversations)) {
      if (status === "running" && digitalHumanProductId === this.#options.productId) cancelStreaming(id);
    }
  }

  async #begin(digitalHumanProductId: string): Promise<string> {
    const { findPlace, isForVisitors } = this.#options;
    const { currentPath } = useWorkspaceStore.getState();
    // The folder of another chat holds what was said there.
    const isOthers = isForVisitors && currentPath && isAutoCreatedScratchWorkspace(currentPath);
    const { workspacePath, projectId } = (await findPlace?.()) ?? {
      workspacePath: isOthers ? null : currentPath,
    };
    const { createConversation } = useChatStore.getState();
    this.#id = createConversation(workspacePath, { digitalHumanProductId, ...(projectId && { projectId }) });
    return this.#id;
  }
}

import { type Event, EventType } from "@ag-ui/core";
import { TavoAgUiCustomEventName } from "../../../shared/runEvents.ts";
import {
  clearCheckpoint,
  type RunCheckpoint,
  writeCheckpoint,
} from "../../conversations/runs/runCheckpoints.ts";

/**
 * Keeps a checkpoint file for as long as the run lasts. A file that is left shows the next start that the run was cut
 * off.
 */
export class RunCheckpointKeeper {
  readonly #conversationId: string;
  readonly #runningTools = new Set<string>();
  #endedModelCalls = 0;
  /**
   * The last write. Each waits for the one before, or a late write would restore the file after `clear` has deleted it.
   */
  #saving: Promise<void> = Promise.resolve();
  #unsaved: RunCheckpoint | undefined;

  constructor(conversationId: string) {
    this.#conversationId = conversationId;
    this.#save();
  }

  observe(event: Event): void {
    if (event.type === EventType.CUSTOM && event.name === TavoAgUiCustomEventName.USAGE) {
      this.#endedModelCalls++;
    } else if (event.type === EventType.TOOL_CALL_START) {
      this.#runningTools.add(event.toolCallId);
      this.#save();
    } else if (event.type === EventType.TOOL_CALL_RESULT) {
      this.#runningTools.delete(event.toolCallId);
      this.#save();
    }
  }

  clear(): Promise<void> {
    this.#saving = this.#saving.then(() => clearCheckpoint(this.#conversationId));
    return this.#saving;
  }

  #save(): void {
    const isExecuting = this.#runningTools.size > 0;
    this.#unsaved = {
      conversationId: this.#conversationId,
      timestamp: Date.now(),
      status: isExecuting ? "tool_executing" : "waiting",
      // While tools run, the turn is that of the model call that asked for them. Otherwise the next model call is under
      // way.
      turnCount: Math.max(1, this.#endedModelCalls + (isExecuting ? 0 : 1)),
    };
    this.#saving = this.#saving.then(() => this.#writeLatest());
  }

  async #writeLatest(): Promise<void> {
    const latest = this.#unsaved;
    this.#unsaved = undefined;
    if (latest) await writeCheckpoint(latest);
  }
}

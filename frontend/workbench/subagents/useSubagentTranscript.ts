import { useEffect, useState } from "react";
import type { SubagentRun } from "../../../shared/run.ts";
import type { SubagentTranscript } from "../../../shared/subagentTranscript.ts";
import { isAtWork } from "../../messages/subagents/subagentActivity.ts";
import { readSubagentTranscript } from "../../shell/desktopBridge/subagents.ts";
import { failureText } from "../../shell/toasts/showFailure.ts";

const LIVE_REFRESH_MS = 1000;

interface TranscriptState {
  transcript?: SubagentTranscript;
  loading: boolean;
  error?: string;
}

/** What a subagent has done so far, read again every second until its run has ended. */
export function useSubagentTranscript(conversationId: string, run: SubagentRun): TranscriptState {
  const { transcriptPath, sessionFile, runId, asyncDir, runIndex } = run;
  const isActive = isAtWork(run);
  const hasLocator = Boolean(transcriptPath || sessionFile || (runId && asyncDir));
  const [state, setState] = useState<TranscriptState>({ loading: true });
  useEffect(() => {
    if (!hasLocator) return setState({ loading: isActive });
    let isShown = true;
    let timer: number | undefined;
    const fetch = async () => {
      let mayGrow = isActive;
      try {
        const locator = { transcriptPath, sessionFile, runId, asyncDir, runIndex };
        const transcript = await readSubagentTranscript(conversationId, locator);
        if (!isShown) return;
        mayGrow &&= transcript.runStatus !== "completed" && transcript.runStatus !== "error";
        setState({ transcript, loading: false });
      } catch (error) {
        if (!isShown) return;
        setState(({ transcript }) => ({ transcript, loading: false, error: failureText(error) }));
      }
      if (mayGrow) timer = window.setTimeout(fetch, LIVE_REFRESH_MS);
    };
    void fetch();
    return () => {
      isShown = false;
      clearTimeout(timer);
    };
  }, [conversationId, hasLocator, isActive, transcriptPath, sessionFile, runId, asyncDir, runIndex]);
  return state;
}

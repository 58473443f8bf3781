import { createStore } from "zustand";
import {
  JOV_STATUS,
  type JovRecordPage,
  type JovRecordQuery,
  type JovSendRecord,
} from "../../../shared/api/jov.ts";
import { localDay } from "../../../shared/localTime.ts";
import { getTexts } from "../../shell/i18n/language.ts";
import { cloudMailTexts } from "../../shell/i18n/texts/cloudMail.ts";
import { failureText } from "../../shell/toasts/showFailure.ts";
import { granted, jovMailClient } from "../api/jovMailClient.ts";
import { midnight } from "../list/presentation.ts";

const PAGE_SIZE = 50;
const DAYS_BEFORE_TODAY = { today: 0, "7d": 6, "30d": 29 };

export interface RecordFilters {
  status: "all" | keyof typeof JOV_STATUS;
  /** The recipient's whole address. */
  recipient: string;
  opening: "all" | "opened" | "unopened";
  range: "all" | keyof typeof DAYS_BEFORE_TODAY;
}

interface SendRecordsState {
  filters: RecordFilters;
  records: JovSendRecord[];
  /** The service's last answer, which also contains the number of records for each status. */
  summary: JovRecordPage | undefined;
  /** The state of the sending queue, as the service reports it. */
  queue: Record<string, unknown> | undefined;
  isLoading: boolean;
  /** Why the last load failed. The records loaded before are still shown. */
  error: string;
}

/** The cloud service's records of one account's mails, loaded page by page. Only one load runs at a time. */
export class SendRecords {
  readonly store = createStore<SendRecordsState>(() => ({
    filters: { status: "all", recipient: "", opening: "all", range: "all" },
    records: [],
    summary: undefined,
    queue: undefined,
    isLoading: false,
    error: "",
  }));
  #page = 1;
  #isReloadWanted = false;

  filter(changes: Partial<RecordFilters>): void {
    this.store.setState(({ filters }) => ({ filters: { ...filters, ...changes } }));
    this.reload();
  }

  /** If a load is already running, the reload follows when that has ended. */
  reload(): void {
    if (this.store.getState().isLoading) this.#isReloadWanted = true;
    else void this.#load(1);
  }

  loadMore(): void {
    if (!this.store.getState().isLoading) void this.#load(this.#page + 1);
  }

  async #load(page: number): Promise<void> {
    const { getState, setState } = this.store;
    setState({ isLoading: true });
    try {
      const [list, queue] = await Promise.all([
        jovMailClient.listSendRecords(recordQuery(getState().filters, page)),
        jovMailClient.queueInfo().catch(() => undefined),
      ]);
      const summary = granted(list, getTexts(cloudMailTexts).common.retryLater) ?? {};
      // Newly queued mails may have pushed the last records of the previous page onto this one. Do not add those again.
      const shown = page > 1 ? getState().records : [];
      const further = (summary.List ?? []).filter(({ Id }) => !shown.some((record) => record.Id === Id));
      this.#page = summary.PageNum ?? page;
      setState({ records: [...shown, ...further], summary, error: "" });
      if (queue?.Result) setState({ queue: queue.Data ?? undefined });
    } catch (error) {
      setState({ error: failureText(error) });
    }
    setState({ isLoading: false });
    if (!this.#isReloadWanted) return;
    this.#isReloadWanted = false;
    this.reload();
  }
}

export function recordQuery(filters: RecordFilters, page: number, now = new Date()): JovRecordQuery {
  const { status, recipient, opening, range } = filters;
  return {
    PageNum: page,
    PageSize: PAGE_SIZE,
    ...(recipient && { Email: recipient }),
    ...(status !== "all" && { Status: JOV_STATUS[status] }),
    ...(opening !== "all" && { IsOpen: Number(opening === "opened") }),
    ...timeRangeQuery(range, now),
  };
}

function timeRangeQuery(range: RecordFilters["range"], now: Date): Partial<JovRecordQuery> {
  if (range === "all") return {};
  const serviceTime = (time: Date) => `${localDay(time)} ${time.toTimeString().slice(0, 8)}`;
  return { BeginTime: serviceTime(midnight(now, DAYS_BEFORE_TODAY[range])), EndTime: serviceTime(now) };
}

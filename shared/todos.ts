export type TodoStatus = "pending" | "in_progress" | "completed";

export type TodoItem = {
  id: string;
  content: string;
  createdAt: number;
  updatedAt: number;
} & (
  | {
      status: "in_progress";
      /** The wording of the step while it is being done, such as "Writing the offer". */
      activeForm: string;
    }
  | { status: "pending" | "completed" }
);

/** A conversation's todo list. Times are milliseconds since the epoch. */
export interface TodoSnapshot {
  conversationId: string;
  /** 1 for the first list, one more with every replacement. */
  revision: number;
  items: TodoItem[];
  explanation?: string;
  createdAt: number;
  updatedAt: number;
  /** When the whole list was completed. Set only while every item is. */
  completedAt?: number;
}

/** One item of a new list. If its content is the same as that of an old item, it keeps the old id. */
export interface TodoInput {
  content: string;
  status: TodoStatus;
  active_form?: string;
}

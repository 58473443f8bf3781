export const TASK_STATUSES = ["pending", "in_progress", "completed", "deleted"] as const;

export interface Task {
  id: string;
  subject: string;
  status: (typeof TASK_STATUSES)[number];
  /** What the list shows while the task is being done, such as "Writing the offer". */
  activeForm?: string;
}

export type TaskChange = Partial<Omit<Task, "id">>;

export class TodoList {
  #tasks: Task[];

  constructor(tasks: readonly Task[] = []) {
    this.#tasks = [...tasks];
  }

  get tasks(): Task[] {
    return [...this.#tasks];
  }

  add({ subject = "", status = "pending", activeForm }: TaskChange): void {
    if (!subject.trim()) throw new Error("A task needs a subject");
    const newest = Math.max(0, ...this.#tasks.map(({ id }) => Number(id)));
    this.#tasks.push({ id: String(newest + 1), subject, status, activeForm });
  }

  change(id: string, change: TaskChange): void {
    const position = this.#tasks.findIndex((task) => task.id === id);
    const task = this.#tasks[position];
    if (!task) throw new Error(`There is no task ${id}`);
    this.#tasks[position] = { ...task, ...change };
  }

  replace(tasks: readonly TaskChange[]): void {
    this.#tasks = [];
    for (const task of tasks) this.add(task);
  }

  toString(): string {
    const shown = this.#tasks.filter(({ status }) => status !== "deleted");
    return shown.map(({ id, status, subject }) => `${id}. [${status}] ${subject}`).join("\n") || "No tasks";
  }
}

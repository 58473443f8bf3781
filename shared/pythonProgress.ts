/** The event by which the host tells how the installing of its own Python goes. */
export const PYTHON_PROGRESS = "runtime:python-progress";

export interface PythonProgress {
  phase: "checking" | "downloading" | "creating-environment" | "ready" | "error";
  message: string;
}

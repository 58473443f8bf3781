/** The event by which the host reports its progress while it installs its own Python. */
export const PYTHON_PROGRESS = "runtime:python-progress";

export interface PythonProgress {
  phase: "checking" | "downloading" | "creating-environment" | "ready" | "error";
  message: string;
}

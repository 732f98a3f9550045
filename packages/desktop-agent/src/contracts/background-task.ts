/** What a task's work ends with. */
export type BgTaskOutcome =
  | { status: "completed"; content: string }
  | { status: "failed"; error: string }
  | { status: "aborted" };

/** What the caller holds while the task runs. */
export interface BgTaskHandle {
  taskId: string;
  childSessionId: string;
  role: string;
  status: "running";
}

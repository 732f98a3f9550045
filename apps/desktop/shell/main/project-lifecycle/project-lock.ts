import { normalizeProjectKey } from "../path-safety/containment";
import { createWorkQueues } from "./work-queues";

const enqueue = createWorkQueues();

/**
 * Runs an operation that reads, changes and saves a project's document while no other one does. An operation must never
 * ask for the lock of its own project again: it would wait for itself.
 */
export function withProjectLock<Result>(
  projectPath: string,
  operation: () => Result | Promise<Result>,
): Promise<Result> {
  return enqueue(normalizeProjectKey(projectPath), operation);
}

import { normalizeProjectKey } from "@tessary/desktop-agent";
import { createWorkQueues } from "../../ground/work-queues";

const enqueue = createWorkQueues();
let prepareTurn: (projectPath: string) => Promise<void> | undefined = () => undefined;

/** Nearly every operation loads the project's document. `prepare` runs before each, so that this takes no time. */
export function setTurnPreparation(prepare: typeof prepareTurn): void {
  prepareTurn = prepare;
}

/**
 * Runs an operation that reads, changes and saves a project's document while no other one does. An operation must never
 * ask for the lock of its own project again: it would wait for itself.
 */
export function withProjectLock<Result>(
  projectPath: string,
  operation: () => Result | Promise<Result>,
): Promise<Result> {
  return enqueue(normalizeProjectKey(projectPath), () => {
    const preparation = prepareTurn(projectPath);
    return preparation ? preparation.then(operation) : operation();
  });
}

import { errorMessage } from "@tessary/shared-contracts";
import type { z } from "zod";
import { readProjectDocument, type StoredProject } from "../files/project-document-reader";
import { logger } from "../runs/logger";

/**
 * Makes the loader of one block of the state snapshot. What `read` throws is logged and makes this block alone
 * unavailable, which is null. An unchanged project is not looked through again.
 */
export function createBlockLoader<Block>(
  name: string,
  read: (project: StoredProject, projectPath: string) => Block | null,
): (projectPath: string) => Promise<Block | null> {
  const readOnce = oncePerProject(read);
  return async (projectPath) => {
    const skip = (problem: string, detail: unknown) => {
      logger.warn({ projectPath, err: detail }, `appendSessionStateNote: project.yaml ${problem} → skip ${name}`);
      return null;
    };
    const reading = await readProjectDocument(projectPath);
    if ("project" in reading) {
      try {
        return readOnce(reading.project, projectPath);
      } catch (error) {
        return skip(errorMessage(error), error instanceof Error ? error.cause : undefined);
      }
    }
    if (reading.problem === "not a mapping") return null;
    return skip(reading.problem === "not YAML" ? "malformed yaml" : "unreadable", reading.error);
  };
}

/** What was worked out from a document holds as long as that document does. Failures are not kept. */
export function oncePerProject<Result, Rest extends unknown[]>(
  read: (project: StoredProject, ...rest: Rest) => Result,
): (project: StoredProject, ...rest: Rest) => Result {
  const known = new WeakMap<StoredProject, { result: Result }>();
  return (project, ...rest) => {
    const entry = known.get(project) ?? { result: read(project, ...rest) };
    known.set(project, entry);
    return entry.result;
  };
}

/** A field that its schema accepts whole, or undefined when the project does not have it. */
export function checkedField<Schema extends z.ZodType>(
  project: StoredProject,
  field: string,
  schema: Schema,
): z.output<Schema> | undefined {
  if (project[field] === undefined) return undefined;
  const { success, data, error } = schema.safeParse(project[field]);
  if (success) return data;
  const [issue] = error.issues;
  const cause = issue && `${issue.path.join(".")}: ${issue.message}`;
  throw new Error(`${field} schema parse failed`, { cause });
}

/** The same for a list. A key without a value is no list. */
export function checkedList<Schema extends z.ZodType>(
  project: StoredProject,
  field: string,
  schema: Schema,
): z.output<Schema> | undefined {
  return rawList(project, field) && checkedField(project, field, schema);
}

export function rawList(project: StoredProject, field: string): unknown[] | undefined {
  const value = project[field];
  if (value === undefined || Array.isArray(value)) return value;
  throw new Error(`${field} malformed (non-array)`);
}

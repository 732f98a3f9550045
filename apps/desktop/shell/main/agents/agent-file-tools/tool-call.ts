import { resolve } from "node:path";
import { assertWithinProject } from "../../ground/path-safety/containment";

/** What a tool gets. The parameters are as the model sent them, so each tool checks what it uses. */
export interface FileToolCall {
  params: Record<string, unknown>;
  projectDir: string;
}

export interface FileToolReply {
  title: string;
  /** What the model reads. */
  output: string;
  /** For the pages and the record of the run. */
  metadata: Record<string, unknown>;
}

export function textParameter({ params }: FileToolCall, name: string): string {
  const value = params[name];
  if (typeof value !== "string") throw new Error(`${name} must be a string`);
  return value;
}

/** Nothing for a value that is no count. */
export function countParameter({ params }: FileToolCall, name: string): number | undefined {
  const value = params[name];
  return Number.isInteger(value) && Number(value) >= 0 ? Number(value) : undefined;
}

/** The full path of what a model names from the project folder on; throws when it leads out of the project. */
export function resolveInProject(projectDir: string, path: string): string {
  const fullPath = resolve(projectDir, path);
  assertWithinProject(projectDir, fullPath);
  return fullPath;
}

import { resolve } from "node:path";
import { assertWithinProject } from "../../ground/path-safety/containment";
import type { ToolReply } from "../../workspace/tool-calls/tool-handler";

export interface FileToolReply extends ToolReply {
  /** For the pages and the record of the run. */
  metadata: Record<string, unknown>;
}

/** The full path of what a model names from the project folder on; throws when it leads out of the project. */
export function resolveInProject(projectDir: string, path: string): string {
  const fullPath = resolve(projectDir, path);
  assertWithinProject(projectDir, fullPath);
  return fullPath;
}

/*
 * Holds the first steps of a lint request: take the project's path from the page's input, check it
 * against the allowed paths, then load the project's document. A step that cannot go on returns a
 * refusal as a value, which the caller can hand to the page as it is. The order matters, since
 * loadDocument reads from the path without checking it.
 */
import {
  errorMessage,
  isFilledText,
  type ProjectDocument,
  type Refused,
  recordOf,
  refuse,
} from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import type { AllowedPaths } from "../../ground/path-safety/allowed-paths";
import type { TextThreads } from "../../ground/text-thread/text-threads";
import type { ProjectDocuments } from "../../workspace/project-document/project-documents";
import { pathRejection } from "../chapter-chain/chapter-run";

export interface ManuscriptNeeds {
  projectDocuments: Pick<ProjectDocuments, "loadProject" | "readAhead">;
  allowedPaths: Pick<AllowedPaths, "assertSafePath">;
  textThreads: Pick<TextThreads, "run" | "answers">;
  log: Logger;
}

export const ENGINE_UNAVAILABLE = refuse("engine-unavailable", "lint rulesets load failed");

/** The project that a page has named. */
export function namedProject(input: unknown): string | Refused<"no-project"> {
  // Input that is no record, or a path that is no filled text, ends in the same refusal.
  const projectPath = recordOf(input)?.projectPath;
  return isFilledText(projectPath) ? projectPath : refuse("no-project");
}

/**
 * Undefined means that the path may be used.
 */
export function refusePath(needs: ManuscriptNeeds, projectPath: string): Refused<"operation-failed"> | undefined {
  const rejection = pathRejection(needs.allowedPaths, projectPath);
  return rejection === undefined ? undefined : refuse("operation-failed", rejection);
}

/** Null for a folder without a document that can be read. */
export async function loadDocument(
  { projectDocuments, log }: ManuscriptNeeds,
  projectPath: string,
  work: "scan-full" | "apply-fix",
): Promise<{ document: ProjectDocument | null } | Refused<"operation-failed">> {
  // A throw from either call becomes a refusal, whereas a null document is passed on for the
  // caller to answer.
  try {
    await projectDocuments.readAhead(projectPath);
    return { document: projectDocuments.loadProject(projectPath) };
  } catch (error) {
    const err = errorMessage(error);
    log.error({ projectPath, err }, `lintIpc ${work}: loadProject threw`);
    return refuse("operation-failed", `loadProject failed: ${err}`);
  }
}

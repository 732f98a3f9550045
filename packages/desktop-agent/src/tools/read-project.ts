import { readProjectDocument, type StoredProject } from "../files/project-document-reader";
import { logger } from "../runs/logger";

/**
 * The project document for a tool that knows what to say without one. A file that cannot be used is one warning, which
 * begins with `toolName`.
 */
export async function readProjectFor(toolName: string, projectPath: string): Promise<StoredProject | undefined> {
  const reading = await readProjectDocument(projectPath);
  if ("project" in reading) return reading.project;
  if (reading.problem !== "not a mapping") {
    const problem = reading.problem === "not YAML" ? "malformed yaml" : "unreadable";
    logger.warn({ projectPath, err: reading.error }, `${toolName}: project.yaml ${problem}`);
  }
  return undefined;
}

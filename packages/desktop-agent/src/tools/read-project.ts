import { errorMessage, type SceneGraph, sceneGraphSchema } from "@tessary/shared-contracts";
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

/** Nothing when the project has none, or one that cannot be used. */
export function readSceneGraphFor(
  toolName: string,
  projectPath: string,
  { scene_graph: stored }: StoredProject,
): SceneGraph | undefined {
  if (typeof stored !== "object" || stored === null) return undefined;
  const { data, error } = sceneGraphSchema.safeParse(stored);
  if (error) logger.warn({ projectPath, err: errorMessage(error) }, `${toolName}: scene_graph safeParse failed`);
  return data;
}

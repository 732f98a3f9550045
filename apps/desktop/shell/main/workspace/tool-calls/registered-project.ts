import { resolve } from "node:path";
import type { z } from "zod";
import type { Logger } from "../../ground/logging/process-logger";
import type { ProjectRepository } from "../project-registry/project-repository";
import { type CallContext, checkedHandler } from "./checked-handler";
import type { ToolHandler, ToolReply } from "./tool-handler";
import { type FailureTexts, failed, refusal, refuseParameters } from "./tool-replies";

export interface RegisteredProjectNeeds {
  projectRepository: Pick<ProjectRepository, "getProject">;
  log: Logger;
}

/** Keys the folder's rows in every table. */
export function registeredProjectId(
  projectRepository: Pick<ProjectRepository, "getProject">,
  projectDir: string,
): string | undefined {
  return projectRepository.getProject(resolve(projectDir))?.projectId;
}

export interface RegisteredProjectTool<Schema extends z.ZodType> {
  toolId: string;
  parameters: Schema;
  /** What the model reads when the folder is not registered. */
  unregistered: string;
  failure: FailureTexts;
  /** What a warning names beside the project. */
  subject?(parameters: z.output<Schema>): object;
  work(parameters: z.output<Schema>, call: CallContext & { projectId: string }): ToolReply | Promise<ToolReply>;
}

/**
 * The handler of a tool that works with a project's rows, by its id. It never throws: wrong parameters, a folder that is
 * not registered and an error of `work` are replies, in this order.
 */
export function registeredProjectTool<Schema extends z.ZodType>(
  { projectRepository, log }: RegisteredProjectNeeds,
  { toolId, parameters, unregistered, failure, subject, work }: RegisteredProjectTool<Schema>,
): [toolId: string, handler: ToolHandler] {
  const handler = checkedHandler(
    parameters,
    async (given, call): Promise<ToolReply> => {
      const projectId = registeredProjectId(projectRepository, call.projectDir);
      if (projectId === undefined) return refusal(toolId, unregistered, "project_not_registered");
      try {
        return await work(given, { ...call, projectId });
      } catch (error) {
        return failed(toolId, log, failure, error, { projectId, ...subject?.(given) });
      }
    },
    refuseParameters(toolId, log),
  );
  return [toolId, handler];
}

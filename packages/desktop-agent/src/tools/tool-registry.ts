import type { ToolDefinition } from "../contracts/tool";
import { isRemoteProxyTool } from "./define-tool";

/** Every tool by its id, in the order of registration, which is also the order in which models see them. */
export class ToolRegistry {
  readonly #tools = new Map<string, ToolDefinition>();

  /** A second tool of one id takes the place of the first. */
  register(tool: ToolDefinition): void {
    this.#tools.set(tool.id, tool);
  }

  get(id: string): ToolDefinition | undefined {
    return this.#tools.get(id);
  }

  /** Only a tool that runs inside the agent runtime; all others are the executor's. */
  getLocalToolDefinition(id: string): ToolDefinition | undefined {
    const tool = this.#tools.get(id);
    return tool && !isRemoteProxyTool(tool) ? tool : undefined;
  }

  all(): ToolDefinition[] {
    return [...this.#tools.values()];
  }

  ids(): string[] {
    return [...this.#tools.keys()];
  }
}

/** The one registry of the process, shared by all agents and by chapter runs. */
export const toolRegistry = new ToolRegistry();

export function getLocalToolDefinition(id: string): ToolDefinition | undefined {
  return toolRegistry.getLocalToolDefinition(id);
}

import { ToolNotAvailableError } from "@tessary/desktop-agent";
import type { ToolHandler } from "../../workspace/tool-calls/tool-handler";

const AWAITED_TOOLS = ["save_craft_doc"];

/** Agents are offered these tools already. They throw, so that callers count a failed call and not an empty result. */
export const notYetAvailable: [toolId: string, handler: ToolHandler][] = AWAITED_TOOLS.map((toolId) => [
  toolId,
  () => {
    throw new ToolNotAvailableError(toolId);
  },
]);

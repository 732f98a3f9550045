import { isFilledText } from "@tessary/shared-contracts";
import type { WriteWorldEvents } from "../contracts/chapter-chain";
import type { ToolContext } from "../contracts/tool";
import { toolRegistry } from "../tools/tool-registry";

/** Chapter runs, re-extractions and backfills write the world state through the same tool as the leader. */
export function createWorldSliceWriter(context: ToolContext): WriteWorldEvents {
  return async (request) => {
    const tool = toolRegistry.get("write_world_events");
    if (!tool) {
      const { id } = request.slice;
      throw new Error(`write_world_events tool not registered (cannot persist world-state slice ${id})`);
    }
    // The tool tells its failures in its reply, which is made for a model.
    const { output, metadata } = await tool.execute(request, context);
    if (metadata?.ok !== true) throw new Error(isFilledText(metadata?.error) ? metadata.error : output);
  };
}

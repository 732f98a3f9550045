import { findInReply, givenFields, parseBracketedJson, recordOf, validItems } from "@tessary/shared-contracts";
import type { z } from "zod";
import type { ToolId } from "../contracts/tool-ids";
import { extractJson } from "../model-calls/extract-json";
import { logger } from "../runs/logger";
import { callTool } from "../tools/call-tool";

/** The valid actions of a reply: of the list it is, or of its `actions`. Throws when it holds no JSON. */
export function parseLedgerActions<Schema extends z.ZodType>(schema: Schema, content: string): z.output<Schema>[] {
  // A list within a fence would be cut down to its last record by `extractJson`, which looks for an object.
  const root = findInReply(content, () => undefined, parseBracketedJson) ?? JSON.parse(extractJson(content));
  return validItems(schema, recordOf(root)?.actions ?? root);
}

/** What a node's artifact tells of its write. */
export interface LedgerWrite {
  applied?: true;
  /** The ledger tool's own account. */
  fieldPatch?: Record<string, unknown>;
  /** Why the actions are not in the ledger. */
  writeError?: string;
}

export interface LedgerWriter {
  nodeId: string;
  toolId: ToolId;
  projectPath: string;
  /** What the node has made, for the log. */
  made: "actions" | "beats";
}

/** Writes at once, without the author's review. A write that fails never ends the chain. */
export async function writeToLedger(
  { nodeId, toolId, projectPath, made }: LedgerWriter,
  actions: readonly object[],
): Promise<LedgerWrite> {
  const warning = `${nodeId}: ${toolId} failed → graceful skip (${made} produced but not persisted)`;
  const answer = await callTool(toolId, { actions, autoApply: true }, { projectPath, warning });
  const { metadata: fieldPatch, output = "", missing, error } = answer;
  if (missing) {
    logger.warn(`${nodeId}: ${toolId} tool not registered → skip write (emergence still produces artifact)`);
    return { writeError: `${toolId} tool not registered` };
  }
  // A ledger that knew it all already is as good as a written one.
  if (fieldPatch?.ok === true) return { applied: true, fieldPatch };
  return givenFields({ fieldPatch, writeError: error ?? output });
}

import type { ChainPiece } from "@tessary/shared-contracts";
import type { ChainNodeCallbacks } from "../contracts/chapter-chain";
import { chainNodeArtifactRoleOf } from "./node-lines/node-artifact-specs";

/** Names the node and its role on every piece of the node's answers. Undefined when nobody reads along. */
export function streamOfNode(
  nodeId: string,
  onNodeDelta: ChainNodeCallbacks["onNodeDelta"],
): ((piece: Omit<ChainPiece, "nodeId" | "role">) => void) | undefined {
  const role = chainNodeArtifactRoleOf(nodeId);
  return onNodeDelta && ((piece) => onNodeDelta({ nodeId, role, ...piece }));
}

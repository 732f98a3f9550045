import type { Lookup } from "../../locales/translate";
import { textOr } from "./text-or";

/** The name of a chapter run's node. */
export const nodeDisplayName = (nodeId: string, t: Lookup): string => textOr(nodeId, `chain.node.${nodeId}`, t);

import { parseJson } from "../model-replies/json-candidates";
import { filledList, findInReply } from "../model-replies/reply-json";
import { validItems } from "../record-rules/valid-items";
import {
  type AtomicEditProposal,
  atomicEditProposalSchema,
  directorAtomicEditsEnvelopeSchema,
} from "./edit-operations";

/**
 * The proposals in a director's reply, which may hold prose and JSON for other purposes as well: the first fenced
 * block with a proposal, else the widest span between brackets, else the whole reply.
 */
export function parseDirectorAtomicEdits(reply: string | undefined): AtomicEditProposal[] {
  const read = (candidate: string) => filledList(tryExtractAtomicEdits(candidate));
  return findInReply(reply ?? "", widestBracketSpan, read) ?? [];
}

/** An envelope counts as a whole or not at all; a bare list keeps its valid items. */
export function tryExtractAtomicEdits(candidate: string): AtomicEditProposal[] {
  const value = parseJson(candidate.trim());
  if (Array.isArray(value)) return coerceProposals(value);
  if (typeof value === "object" && value !== null && "atomicEditProposals" in value) {
    const envelope = directorAtomicEditsEnvelopeSchema.safeParse(value);
    if (envelope.success) return envelope.data.atomicEditProposals;
  }
  return coerceProposals([value]);
}

export function coerceProposals(value: unknown): AtomicEditProposal[] {
  return validItems(atomicEditProposalSchema, value);
}

function widestBracketSpan(text: string): string {
  const start = text.search(/[[{]/);
  const end = Math.max(text.lastIndexOf("]"), text.lastIndexOf("}"));
  return start === -1 ? "" : text.slice(start, end + 1);
}

/*
 * Asks the model to turn one finding into a general claim and reads the reply strictly enough that
 * a card can be made of it. A reply that is unusable or empty gets a second question with a
 * correction, and if that fails too, the caller receives a reason and can go on with the next
 * finding. Other failures end the unit by an exception. The parser settles only whether a term was
 * proposed, is on the active list, or has an unresolved id; the stored terms are not consulted
 * here.
 */
import {
  bracketSpan,
  type CraftClaim,
  type CraftTerm,
  craftCardCategorySchema,
  craftCardSchema,
  isRecord,
  listOf,
  parseJson,
  recordOf,
  trimmed,
} from "@tessary/shared-contracts";
import { askTwice } from "../pass-frame/ask-twice";
import { writtenText } from "../pass-frame/cited-items";
import type { DeconUnit } from "../pass-frame/run-unit";
import {
  buildDeconP6UserPrompt,
  type CondensePromptInput,
  DECON_P6_CORRECTION,
  DECON_P6_SYSTEM_PROMPT,
} from "./condense-prompt";
import type { TermSelection } from "./find-term";

const DECON_P6_CONDENSE_MAX_TOKENS = 2048;
/**
 * Also replaces a confidence that is out of range or is no number, such as 1.5 or "0.9".
 */
const DEFAULT_CONFIDENCE = 0.5;

export interface CondensedClaim {
  selection: TermSelection;
  claim: CraftClaim;
  tags: string[];
  /** How sure the model is of the term. */
  confidence: number;
}

/** Makes of a finding a claim that other authors can use. Of a finding that comes to nothing it answers the reason. */
export async function condenseClaim(
  unit: DeconUnit,
  input: CondensePromptInput,
): Promise<CondensedClaim | { reason: string }> {
  const answer = await askTwice(unit, {
    slot: "extraction",
    system: DECON_P6_SYSTEM_PROMPT,
    user: buildDeconP6UserPrompt(input),
    maxTokens: DECON_P6_CONDENSE_MAX_TOKENS,
    label: "p6 落卡整理",
    // An undefined result is what makes a reply count as rejected, so the parser decides whether
    // the model is asked a second time.
    parse: (text) => parseDeconP6Response(text, input.activeTerms),
    correction: DECON_P6_CORRECTION,
    rejected: "输出不可解析/越界",
    warning: "decon p6: reply cannot be used - asking once more",
    repeats: ["rejected", "empty"],
  });
  if (answer.ok) return answer.reply;
  if (answer.kind === "rejected") return { reason: answer.note };
  if (answer.kind === "empty") return { reason: "空回复" };
  // What is left, such as a reply cut off at the token limit, says nothing about the finding
  // itself, so it must not be counted as a dropped candidate.
  throw unit.endOn(answer);
}

/** Undefined for a reply that makes no claim, or files it under no category. */
export function parseDeconP6Response(raw: string, activeTerms: readonly CraftTerm[]): CondensedClaim | undefined {
  // The model may write around its JSON, as in "好的：{…}。", so only the bracketed part is parsed.
  const answer = parseJson(bracketSpan(raw) ?? "");
  if (!isRecord(answer)) return undefined;
  const condensed = trimmed(answer.condensed);
  const selection = selectionIn(answer, activeTerms);
  // The sentence and the filing are required. Everything else has a fallback, so a reply with
  // missing lists still makes a claim.
  if (!condensed || !selection) return undefined;
  return {
    selection,
    claim: {
      condensed,
      points: cleanStrList(answer.points),
      scenarios: cleanStrList(answer.scenarios),
      counterexamples: cleanStrList(answer.counterexamples),
    },
    tags: cleanStrList(answer.tags),
    confidence: craftCardSchema.shape.confidence.safeParse(answer.confidence).data ?? DEFAULT_CONFIDENCE,
  };
}

function selectionIn(answer: Record<string, unknown>, activeTerms: readonly CraftTerm[]): TermSelection | undefined {
  // Null and a missing field both mean that nothing is proposed. Any other value commits the reply
  // to the proposal, and a termId beside it is then ignored.
  const isProposal = (answer.proposedTerm ?? null) !== null;
  const filed = isProposal ? recordOf(answer.proposedTerm) : answer;
  const category = craftCardCategorySchema.safeParse(filed?.category).data;
  if (!category) return undefined;
  if (isProposal) {
    const name = trimmed(filed?.name);
    return name ? { kind: "proposed", category, name } : undefined;
  }
  // A term may come to be named after an id that nobody knows.
  const termId = trimmed(answer.termId);
  if (!termId) return undefined;
  // The id and the category must both match. A listed "fubi" term that is filed under "renshe"
  // stays unresolved and is left to the lookup in the library.
  const isListed = activeTerms.some((term) => term.termId === termId && term.category === category);
  return { kind: isListed ? "known" : "unresolved-id", category, termId };
}

/**
 * Unusable items are left out one by one, so ["一", " ", 2] gives ["一"], and a value that is no
 * list gives an empty one.
 */
export const cleanStrList = (value: unknown): string[] =>
  listOf(value).flatMap((item) => writtenText.safeParse(item).data ?? []);

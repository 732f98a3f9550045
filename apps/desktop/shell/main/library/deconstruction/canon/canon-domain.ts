import {
  type DeconCanonDomain,
  type DeconCanonEntry,
  type DeconChapterFacts,
  type DeconEntity,
  type DeconSpan,
  spreadEvenly,
} from "@tessary/shared-contracts";
import { z } from "zod";
import { type Answer, askTwice, type RepeatedQuestion } from "../pass-frame/ask-twice";
import type { Book } from "../pass-frame/open-pass";
import type { DeconUnit } from "../pass-frame/run-unit";

export const DECON_P2_MAX_ANCHORS_PER_ENTRY = 20;

/** What all domains are built from. */
export interface CanonSources {
  book: Book;
  /** By chapter. */
  facts: readonly DeconChapterFacts[];
  /** By name, those included that the text does not know. */
  entities: readonly DeconEntity[];
}

/** How often something was left out. What never happened has no count. */
export type CanonAudit = Partial<
  Record<
    | "portraitDegradedCharacters"
    | "ghostPairEdgesDropped"
    | "entriesOverflow"
    | "timelineUnannotated"
    | "canonDroppedDuplicateNames"
    | "canonDroppedInvalid",
    number
  >
>;

export function countIn(audit: CanonAudit, key: keyof CanonAudit, more = 1): void {
  if (more > 0) audit[key] = (audit[key] ?? 0) + more;
}

/** A domain at work. */
export interface CanonUnit {
  domain: DeconCanonDomain;
  unit: DeconUnit;
  audit: CanonAudit;
}

/**
 * An entry before the write gate. Keep the order of the payload's fields, `evidence` first: by its text the next run knows
 * that the domain is finished.
 */
export type CanonDraft = Pick<DeconCanonEntry, "name" | "payload" | "anchors">;
export type BuildDomain = (canon: CanonUnit, sources: CanonSources) => Promise<CanonDraft[]>;

export const capAnchors = (anchors: readonly DeconSpan[]): DeconSpan[] =>
  spreadEvenly(anchors, DECON_P2_MAX_ANCHORS_PER_ENTRY);

type CanonQuestion<Reply> = Omit<RepeatedQuestion<Reply>, "label" | "rejected" | "warning" | "repeats">;

export const callDeconP2LlmParsed = <Reply>(unit: DeconUnit, question: CanonQuestion<Reply>): Promise<Answer<Reply>> =>
  askTwice(unit, {
    ...question,
    label: "canon 装配",
    repeats: ["rejected"],
    rejected: "canon 装配两次整体拒收（约束式校验失败），不硬给条目",
    warning: "decon p2: constrained response rejected - retrying once",
  });

/** In a reply. Blanks alone say nothing. */
export const trimmedText = z.string().trim().min(1);

/** The answers by what they answer. Undefined when one answers something that was not asked. */
export function answersByKey<Item>(
  items: readonly Item[],
  keyOf: (item: Item) => string,
  asked: ReadonlySet<string>,
): Map<string, Item> | undefined {
  const byKey = new Map(items.map((item) => [keyOf(item), item]));
  return [...byKey.keys()].every((key) => asked.has(key)) ? byKey : undefined;
}

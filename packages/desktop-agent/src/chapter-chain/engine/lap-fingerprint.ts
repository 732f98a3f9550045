/*
 * Reduces a lap to its draft text and guard verdict, so that enterLap can tell when a lap sent
 * back for revision changed neither.
 */
import { recordOf } from "@tessary/shared-contracts";
import type { RunSnapshot } from "../../contracts/chapter-chain";
import { DRAFT_KEY } from "../artifact-keys";

/** What a lap of the self-review would have to change to have been of any use. */
export interface LapFingerprint {
  draftText: string;
  guardVerdict?: string;
}

export function revisionLapFingerprint({ artifacts }: RunSnapshot): LapFingerprint | undefined {
  const draftText = recordOf(artifacts[DRAFT_KEY])?.text;
  if (typeof draftText !== "string") return undefined;
  const verdict = recordOf(artifacts.revision_guard)?.verdict;
  return { draftText, guardVerdict: typeof verdict === "string" ? verdict : undefined };
}

/**
 * Without a draft there is no fingerprint, and a missing one equals nothing, not even another
 * missing one. Two absent guard verdicts do count as equal.
 */
export function isSameLap(a: LapFingerprint | undefined, b: LapFingerprint | undefined): boolean {
  return a !== undefined && b !== undefined && a.draftText === b.draftText && a.guardVerdict === b.guardVerdict;
}

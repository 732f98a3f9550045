/*
 * Decides whether a rewritten passage may replace the former one in the chapter draft.
 * guardRevision measures the rewrite, has a model judge it through runGuardL2 and, unless the
 * verdict is a violation, splices the passage in at the anchor of the revision intent. The
 * stateKey of the result tells the outcome: the draft key when the chapter can go on, the guard
 * key when the passage is held or something failed, with the draft left as it was. After a soft
 * violation the override artifact lets the held passage in on a later run.
 */
import {
  buildSelectionAnchor,
  characterBoundary,
  computeRevisionGuardL1,
  emptyRevisionGuardL1Report,
  errorMessage,
  type GuardFinding,
  type GuardReply,
  isAbortError,
  isFilledText,
  isRecord,
  type LockedItem,
  locateSelection,
  parseRevisionGuard,
  type RevisionGuardL1Report,
  type RevisionIntent,
  recordOf,
  replaceRange,
  type SelectionAnchor,
} from "@tessary/shared-contracts";
import type { ChainNode, NodeContract, NodeResult, RunSnapshot } from "../contracts/chapter-chain";
import { logger } from "../runs/logger";
import { DRAFT_KEY } from "./artifact-keys";
import { askForJson, type JsonCallDependencies, MAX_ATTEMPTS } from "./ask-for-json";
import { readRevisionIntent } from "./draft/revision-directive";

export const REVISION_GUARD_KEY = "revision_guard";

/**
 * The draft is both read and produced: a passage that gets in comes back as a new draft, while a
 * held one yields the guard report alone.
 */
export const REVISION_GUARD_CONTRACT = {
  nodeId: "revision-guard-agent",
  displayName: "Revision Guard Node",
  inputSchemaName: "revisionGuardInput",
  outputSchemaName: "revisionGuardArtifact",
  requiredArtifactKeys: [DRAFT_KEY],
  producedArtifactKeys: [DRAFT_KEY, REVISION_GUARD_KEY],
  sideEffects: ["call_model"],
} as const satisfies NodeContract;

const { nodeId } = REVISION_GUARD_CONTRACT;

type GuardRun = Pick<RunSnapshot, "artifacts">;

/** The author lets the passage through that the guard has held. */
const OVERRIDE_KEY = "revision_guard_override";

/**
 * Lets a rewritten passage into the chapter once it is clear that the rewrite kept what had to stay. Until then the
 * draft holds the former text and the passage beside it.
 */
export function createRevisionGuardNode(dependencies: JsonCallDependencies): ChainNode {
  return {
    contract: REVISION_GUARD_CONTRACT,
    async run({ run }) {
      try {
        // The await matters: without it a rejected promise would be returned past the catch below,
        // and no error artifact would be made.
        return await guardRevision(dependencies, run);
      } catch (thrown) {
        // Thrown on, it would take the place of the draft that the run holds.
        if (isAbortError(thrown)) throw thrown;
        const message = errorMessage(thrown);
        logger.error({ nodeId, err: message }, "revision-guard: unexpected error → error artifact");
        return failure(message);
      }
    },
  };
}

async function guardRevision(dependencies: JsonCallDependencies, run: GuardRun): Promise<NodeResult> {
  const { artifacts } = run;
  const intent = readRevisionIntent(artifacts.revision_intent);
  const anchor = intent?.scope?.anchor;
  const held = recordOf(artifacts[REVISION_GUARD_KEY]);
  // The override works against a soft violation alone. A hard one is stored through failure, which
  // sets no verdict, so it does not match here and cannot be forced in.
  if (artifacts[OVERRIDE_KEY] === "force-accept" && held?.verdict === "soft-violation" && anchor) {
    return forceAcceptSplice(run, anchor, held);
  }
  // Without an anchor the whole chapter was written, and there is no former passage to compare
  // with. The skip is still recorded as a clean report, so a report of an earlier lap does not
  // remain.
  if (!intent || !anchor) {
    const summary = "整章路径（无段落级 revision_intent），护栏跳过";
    artifacts[REVISION_GUARD_KEY] = { verdict: "clean", findings: [], summary, skipped: true };
    return { stateKey: DRAFT_KEY, artifact: artifacts[DRAFT_KEY] };
  }

  const { quote: beforeText } = anchor;
  const { passageText: afterText, text } = recordOf(artifacts[DRAFT_KEY]) ?? {};
  // A successful splice takes passageText out of the draft. Running the guard again without a new
  // rewrite therefore ends here and does not insert anything twice.
  if (!isFilledText(afterText) || !isFilledText(text)) {
    logger.warn({ nodeId }, "revision-guard: no rewritten passage or no full text → error artifact");
    return failure("段落级改稿但 draft 缺 passageText 或 previousFullText（draft-writer 未产段落输出？）");
  }
  // Measured before the model is asked, because the range check becomes a hint in the prompt. It
  // decides nothing by itself.
  const l1Report = measureRewrite(beforeText, afterText);
  const judgement = await runGuardL2(dependencies, {
    beforeText,
    afterText,
    lockedItems: intent.lockedItems,
    chapterContext: buildGuardChapterContext(run),
    l1Report,
    userInstruction: intent.provenance.rawUserInstruction,
    compilerNote: intent.provenance.compilerNote,
    structuralEdit: intent.structuralEdit,
  });
  // No judgement is handled like a broken hard lock: the passage stays out, and the author has to
  // act.
  if (!judgement) {
    return failure(
      `保义裁判失败（L2 ${MAX_ATTEMPTS} 次尝试均失败）——按硬锁越界处置（永不假通过），请人工核验或改指令重试`,
    );
  }

  const { verdict, findings, summary } = judgement;
  if (verdict === "hard-violation") {
    const message = `硬锁越界（作者显式锁定项被改，不可放行）——请改指令或取消${formatFindingDetail(findings)}`;
    return failure(message, { findings });
  }
  // The passage is stored with the verdict, because forceAcceptSplice takes it from this report
  // when the author agrees. The draft is not touched yet.
  if (verdict === "soft-violation") {
    const artifact = { verdict, findings, l1Report, beforeText, afterText, summary: summary || heldSummary(findings) };
    return { stateKey: REVISION_GUARD_KEY, artifact };
  }
  // The splice comes before the report: if the place cannot be found, no clean verdict may be left
  // in the run.
  const spliced = spliceIntoDraft(run, anchor, afterText);
  if (!spliced.ok) {
    logger.warn({ nodeId, reason: spliced.reason }, "revision-guard: passage not located → error artifact");
    return failure(`保义通过但段落定位失败（${spliced.reason}），选区在正文中找不到或重复——请重选后重试`);
  }
  // A result carries one key, and that is needed for the draft, so the report is written straight
  // into the artifacts. Findings that came with a clean verdict are dropped.
  const passed = { verdict, findings: [], l1Report, beforeText, afterText, summary: summary || "保义通过" };
  artifacts[REVISION_GUARD_KEY] = passed;
  return spliced.result;
}

function heldSummary(findings: readonly GuardFinding[]): string {
  return findings.length === 0
    ? "软锁越界但无具体明细（L2 未给 finding），请人工核验改前/改后"
    : "软锁越界，等作者 art-mode 决定";
}

/** The author has seen what the guard holds against the passage, and takes it. Nobody judges it again. */
export function forceAcceptSplice(
  run: GuardRun,
  anchor: SelectionAnchor,
  held: Readonly<Record<string, unknown>>,
): NodeResult {
  const { artifacts } = run;
  const { text, passageText } = recordOf(artifacts[DRAFT_KEY]) ?? {};
  // The held report comes first: what the author agreed to is the passage that was judged, not
  // what the draft may hold by now.
  const afterText = held.afterText ?? passageText;
  if (!isFilledText(afterText) || !isFilledText(text)) {
    return failure("force-accept 但 draft 缺 previousFullText/passageText");
  }
  const spliced = spliceIntoDraft(run, anchor, afterText);
  if (!spliced.ok) return failure(`force-accept splice 定位失败（${spliced.reason}）——请重选后重试`);

  // It was meant for this passage, not for one that a later lap rewrites.
  delete artifacts[OVERRIDE_KEY];
  // The verdict turns clean, so the report no longer counts as held, while forceAccepted and the
  // kept findings still show that the model had objected.
  artifacts[REVISION_GUARD_KEY] = {
    verdict: "clean",
    findings: held.findings ?? [],
    forceAccepted: true,
    beforeText: held.beforeText ?? "",
    afterText,
    summary: "作者强行放行（art-mode），原软锁越界已记录",
  };
  return spliced.result;
}

/**
 * Both reasons leave the run unchanged: the quote was found in several places or in none.
 */
type Splice = { ok: true; result: NodeResult } | { ok: false; reason: "ambiguous" | "not-found" };

/**
 * Moves the anchor of the run's directive onto the new passage as well: the next lap may revise it once more, and the
 * former words are no longer there to be found.
 */
function spliceIntoDraft({ artifacts }: GuardRun, anchor: SelectionAnchor, newPassage: string): Splice {
  // Takes passageText out of the new draft, as it is about to become part of the text; title and
  // other fields are kept.
  const { passageText: _passage, ...draft } = recordOf(artifacts[DRAFT_KEY]) ?? {};
  const formerText = String(draft.text);
  const place = locateSelection(formerText, anchor);
  // A passage that cannot be placed for certain is not placed at all, since a guess could
  // overwrite the wrong words.
  if (place.status !== "unique") return { ok: false, reason: place.status };

  const text = replaceRange(formerText, place, newPassage);
  const { from } = place;
  const intent = readRevisionIntent(artifacts.revision_intent);
  if (intent) {
    // The start stays and the end follows the new length: a passage at 7 to 14 that is replaced by
    // five characters is anchored at 7 to 12 afterwards. The quote and its surroundings are taken
    // from the new text.
    const moved = buildSelectionAnchor(text, newPassage, from, from + newPassage.length);
    const scope = { ...intent.scope, anchor: moved };
    // Copies are stored here, so whoever still holds the former intent sees no change.
    artifacts.revision_intent = { ...intent, scope } satisfies RevisionIntent;
  }
  return { ok: true, result: { stateKey: DRAFT_KEY, artifact: { ...draft, text } } };
}

function measureRewrite(beforeText: string, afterText: string): RevisionGuardL1Report {
  try {
    return computeRevisionGuardL1({ beforeText, afterText });
  } catch (error) {
    logger.warn(
      { nodeId, err: errorMessage(error) },
      "revision-guard: L1 compute threw → degrade to empty report, continue to L2",
    );
    return emptyRevisionGuardL1Report();
  }
}

export interface GuardQuestion {
  beforeText: string;
  afterText: string;
  /**
   * Without it the prompt gets an empty JSON list.
   */
  lockedItems?: readonly LockedItem[];
  chapterContext: string;
  l1Report: RevisionGuardL1Report;
  userInstruction: string;
  compilerNote: string;
  /**
   * Adds STRUCTURAL_EDIT_CONTEXT to the prompt, which tells the model to let through changes that
   * would otherwise count as drift.
   */
  structuralEdit?: boolean;
}

const STRUCTURAL_EDIT_CONTEXT = `【结构编辑标记】
作者在场景图上改了结构，这次重写是让正文跟上。结构改动本身需要的变化，不按漂移算：语义或动作倒退、视角丢失、主体性消除、语气和节奏的删减、意象降级，都放行。重新组织过的正文就是目标，不是漂移。只报一种：顺手动了作者明确锁定的东西，比如叙述口吻、结论、人物性格。`;

/** Asks a model whether the rewrite kept what had to stay. Undefined when it gave no judgement, which is no pass. */
export async function runGuardL2(
  dependencies: JsonCallDependencies,
  question: GuardQuestion,
): Promise<GuardReply | undefined> {
  const { beforeText, afterText, lockedItems = [], chapterContext, userInstruction, compilerNote } = question;
  // The measurement reaches the model as a hint on where to look, worded so that it does not
  // settle the verdict.
  const { flagged, note } = question.l1Report.rangeCheck;
  const answer = await askForJson(dependencies, {
    nodeId,
    role: nodeId,
    variables: {
      beforeText,
      afterText,
      lockedItems: JSON.stringify(lockedItems),
      chapterContext,
      l1Hint: flagged ? `${note}（聚焦参考，不下结论）` : "改动幅度正常（无聚焦 hint）",
      userInstruction,
      compilerNote,
      structuralEditContext: question.structuralEdit ? STRUCTURAL_EDIT_CONTEXT : "",
    },
    parse: (content) => {
      // A reply of the wrong shape comes back as a falsy value, not as an error. Throwing makes it
      // a failed attempt, so that askForJson can ask again.
      const reply = parseRevisionGuard(content);
      if (!reply) throw new Error("parseRevisionGuard 返 null（无合法 guard JSON 或 shape 不符）");
      return reply;
    },
    expected: "（verdict/findings/summary）",
    subject: "revision-guard L2",
  });
  if (answer.ok) return answer.reply;
  logger.error({ nodeId, err: answer.error }, "revision-guard L2: no judgement → never a pass");
  return undefined;
}

/** In characters. */
const CONTEXT_SIZE = { brief: 1200, before: 200, after: 400 } as const;

/** What stands around the passage, and what the chapter is for. */
export function buildGuardChapterContext({ artifacts }: GuardRun): string {
  const { chapter_brief: brief, [DRAFT_KEY]: draft } = artifacts;
  const text = String(recordOf(draft)?.text ?? "");
  // Without a hint the context starts at the beginning of the chapter.
  const from = readRevisionIntent(artifacts.revision_intent)?.scope?.anchor.rangeHint?.from ?? 0;
  // Keeps a hint from an outdated or broken anchor within the text: 500 in a text of 300
  // characters becomes 300, which gives 100 to 300 as the text before and nothing after.
  const at = Math.min(Math.max(from, 0), text.length);
  // Where everybody stands would fill the room that the chapter's purpose needs.
  const { plotPoints: _plotPoints, ...purpose } = recordOf(brief) ?? {};
  // The cut may fall in the middle of the JSON. That does no harm, as the model reads it as plain
  // text and nothing parses it.
  const briefText = isRecord(brief) ? textBetween(JSON.stringify(purpose), 0, CONTEXT_SIZE.brief) : "";
  // The part after the anchor starts with the former passage itself, because the draft still holds
  // the old text at this point.
  return [
    ...(briefText ? ["【本章 brief】", briefText] : []),
    "【选区前文】",
    textBetween(text, Math.max(0, at - CONTEXT_SIZE.before), at),
    "【选区及后文】",
    textBetween(text, at, at + CONTEXT_SIZE.after),
  ].join("\n");
}

function textBetween(text: string, from: number, to: number): string {
  // Both ends go through the same function, so the parts before and after the anchor, which share
  // one position, meet without a gap or an overlap.
  return text.slice(characterBoundary(text, from), characterBoundary(text, to));
}

const MAX_LISTED_FINDINGS = 3;

export function formatFindingDetail(findings: readonly GuardFinding[]): string {
  if (findings.length === 0) return "";
  // The change is shown when both sides have a text; a bare arrow would say nothing.
  const lines = findings.slice(0, MAX_LISTED_FINDINGS).map(({ authority, violatedScope, pattern, evidence }) => {
    const { before, after } = evidence;
    return `  • [${authority}] ${violatedScope}（${pattern}）${before && after ? `：${before} → ${after}` : ""}`;
  });
  // Five findings give three lines and a note on the other two; with three or fewer the number is
  // not positive and the note is left out.
  const others = findings.length - MAX_LISTED_FINDINGS;
  if (others > 0) lines.push(`  （另有 ${others} 条，详见审核）`);
  // Starts with a line break, because callers append it directly to a sentence.
  return `\n越界明细：\n${lines.join("\n")}`;
}

function failure(message: string, more: Record<string, unknown> = {}): NodeResult {
  // Goes under the guard's key, so the draft in the run is not replaced by an error. It has no
  // verdict, and the override therefore finds nothing to release.
  return { stateKey: REVISION_GUARD_KEY, artifact: { error: true, nodeId, message, ...more } };
}

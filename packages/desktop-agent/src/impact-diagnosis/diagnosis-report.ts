/*
 * Turns candidates and the agent's answer into a report and then into text for the leader.
 * `completeReport` must run first: it adds a finding for each scene without world state that the
 * agent did not report itself, and `reportLines` counts and prints the completed list. A missing
 * reply still gives a full report, with a fixed summary and `degraded` set. `unseenLine` words the
 * left-out scenes for both the note and the text.
 */
import type { CreativeFieldKey, RippleImpactFinding, RippleImpactReport } from "@tessary/shared-contracts";
import type { CandidateReport, CandidateScene } from "./candidates";

/** What came of the candidates. */
export interface Diagnosis {
  /**
   * All candidates, including those not shown to the agent, so the totals cover them too.
   */
  candidates: CandidateReport;
  /** Nothing when no agent gave an answer. */
  reply?: RippleImpactReport;
  /** Candidates that were too many to be shown to the agent. */
  unseenCount: number;
}

/** The agent's answer, and beside it all that could not be judged. Nothing is made up in its place. */
export function completeReport({ candidates, reply, unseenCount }: Diagnosis): RippleImpactReport {
  const { scenes, backfillNeeded } = candidates;
  // Without a reply this is an empty set, so each scene that has no world state gets a finding
  // below.
  const reported = new Set(reply?.findings.filter(({ code }) => code === "no-events").flatMap(sceneTargets));
  // Skipping reported ids keeps a scene from being listed twice when the agent has already said
  // that it has no events.
  const unknown = scenes.filter(({ degraded, id }) => degraded && !reported.has(id));
  const degradationNote = noteOf({ candidates, reply, unseenCount });
  // Any single gap makes the whole report degraded. The note is left out as a key when it is
  // empty.
  return {
    findings: [...(reply?.findings ?? []), ...unknown.map((scene) => noEventsFinding(scene, backfillNeeded))],
    summary: reply?.summary ?? failureSummary(backfillNeeded),
    degraded: !reply || reply.degraded || unknown.length > 0 || unseenCount > 0,
    ...(degradationNote && { degradationNote }),
  };
}

/**
 * Targets can be of other kinds, whose ids must not be taken for scene ids.
 */
const sceneTargets = ({ targets }: RippleImpactFinding): string[] =>
  targets.filter(({ kind }) => kind === "scene").map(({ id }) => id);

function noteOf({ candidates, reply, unseenCount }: Diagnosis): string {
  const note = reply
    ? `${reply.degradationNote ?? ""}${unseenLine(unseenCount)}`
    : "L2 ripple-diagnosis-agent dispatch/parse failed → L1 degraded fallback (AC6)";
  // A note that already mentions the backfill is left as it is, so the hint is not given twice.
  if (!candidates.backfillNeeded || note.includes("backfill")) return note;
  return `${note} 项目有旧章但无 world state 数据（backfill needed）。`;
}

/**
 * The empty string for zero lets callers append it freely or drop it as falsy.
 */
const unseenLine = (count: number): string =>
  count > 0 ? `候选场太多，一次诊断放不下：先看了接下来要写的，另有 ${count} 场没有判断。` : "";

/**
 * A scene without a title is named by its id. The reason tells a world that was never extracted
 * from one that merely begins after this scene.
 */
function noEventsFinding({ id, title }: CandidateScene, backfillNeeded: boolean): RippleImpactFinding {
  const reason = backfillNeeded ? "旧章未补提取" : "该 storyTime 前无 events";
  return {
    code: "no-events",
    severity: "warning",
    impactType: "no-events",
    message: `场 ${title ? `「${title}」` : id} 无 world state 实际轨数据，无法诊断实际冲突（${reason}）。建议补提取后重诊或人工核对。`,
    targets: [{ kind: "scene", id }],
    suggestion: backfillNeeded
      ? "项目有旧章但无 world state 数据——先补提取旧章 world state（diagnose_impacts 前置 backfill），再重新诊断。"
      : "该场 storyTime 前无已提取的 world events——人工核对该场是否受改动影响。",
    degraded: true,
  };
}

function failureSummary(backfillNeeded: boolean): string {
  return backfillNeeded
    ? "涟漪诊断未能完成（L2 不可用 / 失败），且项目无 world state 数据——所有候选场标 degraded。建议补提取 world state 后重诊。"
    : "涟漪诊断未能完成（L2 不可用 / 失败）——候选场标 degraded，建议人工核对或重试。";
}

/** The leader explains them to the author. */
const MOST_FINDINGS_TOLD = 100;

function findingLines(findings: readonly RippleImpactFinding[]): string[] {
  const place = ({ severity }: RippleImpactFinding) => ["error", "warning", "info"].indexOf(severity);
  // The sort is stable and makes a copy, so findings of equal severity keep their order: the
  // agent's first, then the added ones.
  const inOrder = findings.toSorted((one, other) => place(one) - place(other));
  const lines = inOrder.map(({ severity, message, targets, suggestion }) => {
    const ids = targets.map(({ id }) => id).join("、");
    return `- [${severity}] ${message}${ids && `（${ids}）`}${suggestion ? ` 建议：${suggestion}` : ""}`;
  });
  // With 130 findings, 100 are listed and the last line says that 30 are not. Since errors come
  // first, the least severe are the ones dropped.
  const left = lines.length - MOST_FINDINGS_TOLD;
  return [...lines.slice(0, MOST_FINDINGS_TOLD), ...(left > 0 ? [`另有 ${left} 条没有列出。`] : [])];
}

/** For the leader. */
export function reportLines(
  staleFields: readonly CreativeFieldKey[],
  { candidates, reply, unseenCount }: Diagnosis,
  { findings, summary }: RippleImpactReport,
  isBackfilled: boolean,
): string[] {
  // Counts run over all findings, also those beyond the listing limit.
  const count = (isMeant: (finding: RippleImpactFinding) => boolean) => findings.filter(isMeant).length;
  const degraded = count((finding) => finding.degraded === true);
  // Without a reply no scene was judged, so a count of the unseen ones would wrongly suggest that
  // the rest were.
  const unseen = reply ? unseenLine(unseenCount) : "";
  // The degraded count overlaps the severities, so the numbers need not add up to the total. A
  // backfill that is still needed takes precedence over the line saying that one was done.
  return [
    `涟漪诊断完成：${staleFields.length} 个 stale 字段 → ${candidates.scenes.length} 候选场 → ${findings.length} findings`,
    `（${count(({ severity }) => severity === "error")} error / ${count(({ severity }) => severity === "warning")} warning${degraded > 0 ? ` / ${degraded} degraded` : ""}）。`,
    summary,
    ...findingLines(findings),
    ...(unseen ? [unseen] : []),
    ...(candidates.backfillNeeded
      ? ["⚠️ 项目有旧章但无 world state 数据——建议先补提取（backfill）以启用完整诊断。"]
      : isBackfilled
        ? ["✓ 已自动补提取旧章 world state 数据——诊断基于完整实际轨数据。"]
        : []),
  ];
}

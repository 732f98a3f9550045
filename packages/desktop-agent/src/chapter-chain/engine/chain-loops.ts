import { isFilledText, recordOf } from "@tessary/shared-contracts";
import { OPTIMIZER_FAILED_KEY } from "../../chapter-runs/chain-start";
import type {
  ChainLoop,
  ChainNode,
  ChainNodeDef,
  NodeResult,
  RunChainOptions,
  RunSnapshot,
} from "../../contracts/chapter-chain";
import { enterEscalatePause, escalation, forceEscalation } from "./escalate-pause";
import { isSameLap, type LapFingerprint, revisionLapFingerprint } from "./lap-fingerprint";
import { isOptimizerFailedSignal, type LoopVerdict, readLoopVerdict, speaksRouteVocab } from "./loop-verdict";

/** A loop within one call of the engine. */
export interface OpenLoop extends ChainLoop {
  /** Positions in the chain. */
  first: number;
  last: number;
  lastNode: ChainNodeDef;
  /** How often the run went back. */
  timesBack: number;
  /** What the lap before left. */
  formerLap?: LapFingerprint;
}

export function openLoops({ chain, loops = [] }: RunChainOptions): OpenLoop[] {
  return loops.map((loop, place) => {
    const { from, through, cap } = loop;
    const first = chain.findIndex(({ id }) => id === from);
    const last = chain.findIndex(({ id }) => id === through);
    const lastNode = chain[last];
    if (first === -1 || !lastNode) {
      throw new Error(`runChain: loops[${place}].from("${from}") or .through("${through}") not found in chain`);
    }
    if (first > last) {
      throw new Error(
        `runChain: loops[${place}].from index (${first}) must be <= through index (${last}); re-order chain so the loop body is a contiguous forward slice`,
      );
    }
    if (cap < 0) throw new Error(`runChain: loops[${place}].cap must be >= 0 (got ${cap})`);
    return { ...loop, first, last, lastNode, timesBack: 0 };
  });
}

/** Where a node's result is looked for when the node itself cannot say. */
export function mainKeyOf({ contract }: ChainNode): string {
  return contract.producedArtifactKeys[0] ?? contract.nodeId;
}

/** Stops the run when the lap before was sent back and yet changed nothing: the next one would not either. */
export async function enterLap(run: RunSnapshot, loop: OpenLoop, options: RunChainOptions): Promise<void> {
  // A failure of an earlier lap says nothing about this one.
  delete run.artifacts[OPTIMIZER_FAILED_KEY];

  const { lastNode, formerLap } = loop;
  const stateKey = mainKeyOf(lastNode.node);
  const lap = revisionLapFingerprint(run);
  if (readLoopVerdict(run.artifacts[stateKey]).value === "auto_revise" && isSameLap(lap, formerLap)) {
    run.currentNodeId = lastNode.id;
    const stall = `deterministic stall: draft.initial.text unchanged + revision_guard verdict "${lap?.guardVerdict ?? ""}" repeated`;
    await forceEscalation(
      run,
      {
        def: lastNode,
        stateKey,
        artifact: escalation(true, "环内修订未改变草稿且 guard 同判（确定性空转）——按环超限矩阵短路升级"),
        isRoute: true,
        error: `loop cap short-circuit (${stall}) at "${lastNode.id}"; forced escalate`,
      },
      options,
    );
    return;
  }
  loop.formerLap = lap ?? formerLap;
}

/** Acts on what the loop's last node said. True when the run goes back for another lap. */
export async function endLap(
  run: RunSnapshot,
  loop: OpenLoop,
  result: NodeResult,
  verdict: LoopVerdict,
  options: RunChainOptions,
): Promise<boolean> {
  const { lastNode: def, cap } = loop;
  const { value, kind, isRoute } = verdict;
  const { stateKey } = result;
  const force = (byRoute: boolean, artifact: Record<string, unknown>, error: string) =>
    forceEscalation(run, { def, stateKey, artifact, isRoute: byRoute, error }, options);

  if (isOptimizerFailedSignal(run.artifacts[OPTIMIZER_FAILED_KEY])) {
    const artifact = escalation(isRoute, "revision-optimizer 编译失败（optimizer_failed），升级裁决");
    await force(isRoute, artifact, `revision intent compile failed (optimizer_failed) at "${def.id}"; forced escalate`);
  } else if (kind === undefined) {
    const byRoute = speaksRouteVocab(result.artifact);
    const artifact = escalation(byRoute, `through 节点产出未知判决值 "${value}"，升级裁决`);
    await force(byRoute, artifact, `unknown loop verdict "${value}" at through node "${def.id}" → forced escalate`);
  } else if (kind === "loop" && loop.timesBack < cap) {
    loop.timesBack++;
    if (isRoute) run.revisionCount = loop.timesBack;
    return true;
  } else if (kind === "loop") {
    const artifact = isRoute
      ? escalation(true, `loop cap (${cap}) reached; escalating to user`)
      : planOutOfLaps(result.artifact, cap);
    await force(isRoute, artifact, `loop cap (${cap}) reached at "${def.id}"; forced escalate`);
  } else if (kind === "escalate") {
    await enterEscalatePause(run, def, isRoute, options);
  }
  return false;
}

/** Keeps the review's findings: they are what the author has to decide about. */
function planOutOfLaps(review: unknown, cap: number): Record<string, unknown> {
  const { summary, ...rest } = recordOf(review) ?? {};
  const note = `规划环回环上限（cap ${cap}）耗尽，升级裁决`;
  return { ...rest, verdict: "escalate", summary: isFilledText(summary) ? `${summary}；${note}` : note };
}

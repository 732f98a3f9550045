import {
  FEEDBACK_LEDGER_ARTIFACT_KEYS,
  isFilledText,
  listOf,
  recordOf,
  recordsIn,
  textsIn,
  type WorldPatchAxis,
} from "@tessary/shared-contracts";
import { failedAxesReason } from "../../chapter-runs/failed-axes";
import { CHAIN_ARTIFACT_ITEMS_CAP, capped, fromArtifact, lineOf, numCount, type Projector, strOf } from "./line-parts";

const AXIS_NAMES: Record<WorldPatchAxis, string> = {
  physical: "物理",
  cognitive: "认知",
  emotional: "情绪",
  relational: "关系",
  factional: "势力",
};

export function worldExtractorProjector(axis: WorldPatchAxis): Projector {
  return fromArtifact(({ patches, subjects }) => {
    const total = listOf(patches).length;
    const names = new Map(recordsIn(subjects).map(({ id, name }) => [id, strOf(name)]));
    const items = recordsIn(patches).map(({ subjectId, path, summary }) => {
      const subject = names.get(subjectId) || strOf(subjectId).replace(/^\w+:/, "");
      return [subject, capped(summary) || capped(path)].filter(Boolean).join("：");
    });
    const label = `${AXIS_NAMES[axis]}：${listOf(subjects).length} 个主体`;
    return { kind: "items", label, items: items.slice(0, CHAIN_ARTIFACT_ITEMS_CAP), total };
  });
}

export const worldMergeProjector = fromArtifact(({ writes, totalPatches, totalSubjects, writeErrors, failedAxes }) => {
  const failed = listOf(writeErrors).length;
  const unread = failedAxesReason(failedAxes);
  return lineOf(
    `世界状态：${listOf(writes).length} 个时点 · ${numCount(totalPatches)} 条变更 · ${numCount(totalSubjects)} 主体`,
    failed > 0 ? ` · ${failed} 片未能写入` : "",
    unread ? ` · ${unread}` : "",
  );
});

const EMOTION_FLAGS: Readonly<Record<string, string>> = {
  character_setpoint_violation: "人物的情绪停在一处",
  reader_topology_violation: "读者的情绪没有起落",
  dtw_distance_high: "和计划的情绪相差较大",
};

export const emotionVerifyProjector = fromArtifact(({ degraded, flags }) => {
  if (degraded === true) return lineOf("情绪轨迹校验：没有可比的情绪曲线");
  const raised = textsIn(flags).map((flag) => EMOTION_FLAGS[flag] ?? flag);
  const listed = raised.slice(0, CHAIN_ARTIFACT_ITEMS_CAP).join("、") || "合乎计划";
  const others = raised.length > CHAIN_ARTIFACT_ITEMS_CAP ? `……等 ${raised.length} 项` : "";
  return lineOf("情绪轨迹校验：", listed, others);
});

const PROMISE_ACTIONS: Readonly<Record<string, string>> = {
  add_promise: "埋下",
  add_beat: "推进",
  update_beat: "改动",
  remove_promise: "撤下伏笔",
  remove_beat: "撤下节拍",
};

export const promiseEmergenceProjector = fromArtifact((artifact) => {
  const { actions, actionsProduced, applied, gapsDetected, writeError } = artifact;
  const stored = listOf(actions).length;
  if (stored === 0) return lineOf(`伏笔登记：${numCount(gapsDetected)} 处缺口 · 没有新登记`);
  const items = recordsIn(actions).map(({ type, promise, beat, patch }) => {
    const said = [recordOf(promise)?.title, recordOf(beat)?.note, recordOf(patch)?.note].find(isFilledText);
    return [PROMISE_ACTIONS[strOf(type)] ?? strOf(type), capped(said)].filter(Boolean).join("：");
  });
  const total = numCount(actionsProduced) > 0 ? numCount(actionsProduced) : stored;
  const state = hasWriteError(writeError) ? "（未能写入）" : applied === true ? "（已写入）" : "";
  const label = `伏笔登记${state}`;
  return { kind: "items", label, items: items.slice(0, CHAIN_ARTIFACT_ITEMS_CAP), total };
});

export const arcEmergenceProjector = fromArtifact((artifact) => {
  const { beats, writeError } = artifact;
  const declared = listOf(beats).length;
  if (declared === 0) return lineOf("弧节拍：0 条");
  const [lines, volumes, growth] = [artifact.lineCandidates, artifact.volumeCandidates, artifact.growthCandidates].map(
    numCount,
  );
  return lineOf(
    `弧节拍声明：${declared} 条（候选 线 ${lines} / 卷 ${volumes} / 成长 ${growth}）`,
    hasWriteError(writeError) ? " · 未能写入" : "",
  );
});

function hasWriteError(writeError: unknown): boolean {
  return writeError !== undefined && writeError !== null;
}

export const chapterSummaryProjector = fromArtifact(({ ok, truncated }) => {
  if (ok !== true) return lineOf("章摘要：没有写成");
  return lineOf("章摘要已写好", truncated === true ? "（截断）" : "");
});

export const storytimeDriftProjector = fromArtifact(({ checked, warnings }) => {
  if (checked !== true) return lineOf("故事时间：未核对");
  const outside = listOf(warnings).length;
  if (outside > 0) return lineOf(`故事时间：${outside} 个时点落在本章场景之外`);
  return lineOf("故事时间：各时点都在本章场景之内");
});

export const mentionLedgerProjector = fromArtifact(({ ok, rowCount, signals }) => {
  if (ok !== true) return lineOf("出场台账：未写入");
  return lineOf(`出场台账：${numCount(rowCount)} 行 · ${listOf(signals).length} 条共现信号`);
});

export const storySyncProjector = fromArtifact(({ patches, summary }) =>
  lineOf(`反哺提取：${listOf(patches).length} 条设定变更——${capped(summary)}`),
);

export const feedbackLedgerProjector = fromArtifact(({ written }) => {
  const entries = textsIn(written);
  if (entries.length === 0) return lineOf("反馈台账：未写入");
  return lineOf(`反馈台账：${entries.length}/${FEEDBACK_LEDGER_ARTIFACT_KEYS.length} 项已写入`);
});

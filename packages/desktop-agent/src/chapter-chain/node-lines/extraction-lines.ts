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

export function worldExtractorProjector(axis: WorldPatchAxis): Projector {
  return fromArtifact(({ patches, subjects }) => {
    const total = listOf(patches).length;
    const items = recordsIn(patches).map(({ subjectId, path, op, summary }) => {
      const change = capped([subjectId, path, op].map(strOf).join(" ").trim());
      return strOf(summary) ? `${change}——${capped(summary)}` : change;
    });
    const label = `${axis} 轴提取：${total} 条状态变化 · ${listOf(subjects).length} 主体`;
    return { kind: "items", label, items: items.slice(0, CHAIN_ARTIFACT_ITEMS_CAP), total };
  });
}

export const worldMergeProjector = fromArtifact(({ writes, totalPatches, totalSubjects, writeErrors, failedAxes }) => {
  const failed = listOf(writeErrors).length;
  const unread = failedAxesReason(failedAxes);
  return lineOf(
    `世界状态落表：${listOf(writes).length} 片 · ${numCount(totalPatches)} 条 patch · ${numCount(totalSubjects)} 主体`,
    failed > 0 ? ` · ${failed} 片写失败` : "",
    unread ? ` · ${unread}` : "",
  );
});

export const emotionVerifyProjector = fromArtifact(({ degraded, degradationNote, flags, chapterDtwDistance }) => {
  if (degraded === true) return lineOf("情绪轨迹校验：降级（", capped(degradationNote) || "数据源缺失", "）");
  const raised = textsIn(flags);
  const listed = raised.slice(0, CHAIN_ARTIFACT_ITEMS_CAP).join("、") || "无违规标记";
  const others = raised.length > CHAIN_ARTIFACT_ITEMS_CAP ? `……等 ${raised.length} 项` : "";
  const distance = Number.isFinite(chapterDtwDistance) ? ` · DTW ${chapterDtwDistance}` : "";
  return lineOf("情绪轨迹校验：", listed, others, distance);
});

export const promiseEmergenceProjector = fromArtifact((artifact) => {
  const { actions, actionsProduced, applied, gapsDetected, skipped, writeError } = artifact;
  const stored = listOf(actions).length;
  if (stored === 0) return lineOf(`Promise 涌现：gap ${numCount(gapsDetected)} · 无登记动作`, inBrackets(skipped));
  const items = recordsIn(actions).map(({ type, promise, beat, beatId, promiseId }) => {
    const { title, id } = recordOf(promise) ?? {};
    const name = [title, id, beatId, promiseId, recordOf(beat)?.id].find(isFilledText);
    return name ? `${strOf(type)} · ${capped(name)}` : strOf(type);
  });
  const total = numCount(actionsProduced) > 0 ? numCount(actionsProduced) : stored;
  const state = hasWriteError(writeError) ? "（写盘失败）" : applied === true ? "（已落盘）" : "";
  const label = `Promise 涌现登记：${total} 项${state}`;
  return { kind: "items", label, items: items.slice(0, CHAIN_ARTIFACT_ITEMS_CAP), total };
});

export const arcEmergenceProjector = fromArtifact((artifact) => {
  const { beats, skipped, writeError } = artifact;
  const declared = listOf(beats).length;
  if (declared === 0) return lineOf("弧节拍：0 条", inBrackets(skipped));
  const [lines, volumes, growth] = [artifact.lineCandidates, artifact.volumeCandidates, artifact.growthCandidates].map(
    numCount,
  );
  return lineOf(
    `弧节拍声明：${declared} 条（候选 线 ${lines} / 卷 ${volumes} / 成长 ${growth}）`,
    hasWriteError(writeError) ? " · 写盘失败" : "",
  );
});

function inBrackets(value: unknown): string {
  const text = capped(value);
  return text && `（${text}）`;
}

function hasWriteError(writeError: unknown): boolean {
  return writeError !== undefined && writeError !== null;
}

export const chapterSummaryProjector = fromArtifact(({ ok, summary, reason, tokenEstimate, truncated }) => {
  if (ok !== true) return lineOf("章摘要降级：", capped(reason) || capped(summary) || "unknown");
  const lines = strOf(summary).split("\n");
  const opening = capped(lines.map((line) => line.trim()).find(isFilledText));
  return lineOf(
    `章摘要已物化：~${numCount(tokenEstimate)} tokens`,
    truncated === true ? "（截断）" : "",
    opening && `——${opening}`,
  );
});

export const storytimeDriftProjector = fromArtifact(({ checked, skipped, warnings }) => {
  if (checked !== true) return lineOf("storyTime 漂移守卫：跳过（", capped(skipped) || "unknown", "）");
  const outside = listOf(warnings).length;
  if (outside > 0) return lineOf(`storyTime 漂移：${outside} 条 slice 落在本章场窗外`);
  return lineOf("storyTime 漂移：0 告警（slice 均在场窗内）");
});

export const mentionLedgerProjector = fromArtifact(({ ok, reason, rowCount, signals }) => {
  if (ok !== true) return lineOf("mention 台账：跳过（", capped(reason) || "unknown", "）");
  return lineOf(`mention 台账：${numCount(rowCount)} 行 · ${listOf(signals).length} 条共现信号`);
});

export const storySyncProjector = fromArtifact(({ patches, summary }) =>
  lineOf(`story-sync：${listOf(patches).length} 条设定补丁——${capped(summary)}`),
);

export const feedbackLedgerProjector = fromArtifact(({ written, summary }) => {
  const entries = textsIn(written);
  if (entries.length === 0) return lineOf("反馈台账：未写入（", capped(summary) || "unknown", "）");
  return lineOf(`反馈台账：${entries.length}/${FEEDBACK_LEDGER_ARTIFACT_KEYS.length} 项已写（${entries.join("、")}）`);
});

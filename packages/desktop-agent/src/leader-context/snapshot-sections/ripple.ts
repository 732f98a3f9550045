/*
 * Names the creative fields marked as stale and tells the leader how to diagnose them and where
 * each kind of finding goes. The full instructions appear only when there are stale fields;
 * otherwise one line says that all is current or that the state can't be read. The session's
 * permission mode picks the closing hint on how far changes may be saved directly.
 */
import { PERMISSION_MODE_DEFAULT, type PermissionMode } from "@tessary/shared-contracts";
import { paragraph } from "../paragraph";
import type { SessionState } from "../session-state";

/** Fields that an earlier change may have overtaken, and what to do about each kind of impact. */
export function rippleSection({ session, staleFields, staleTotal }: SessionState): string[] {
  const check = "涟漪影响（当前 stale 待诊断）";
  if (!staleFields) return [`${check}：stale 状态暂不可用（project.yaml 不可读），本轮不提供涟漪待诊断信息。`];
  if (staleFields.length === 0) return [`${check}：当前所有创作字段均为最新，无待诊断改动。`];
  // The number is the total where it is known, so it can exceed the names listed behind it;
  // without a total, the listed fields are counted.
  return [
    paragraph`${check}：当前有 ${staleTotal ?? staleFields.length} 个创作字段标记为 stale（待诊断改动影响）：${staleFields.join(", ")}。
      作者想知道改动影响了什么（或说「检查改动影响」）时，调 diagnose_impacts：
      它读这些 stale 字段，用代码圈出候选场景，再对照累积的世界状态和场景结构，判断真正的影响和类型。
      按严重度（error、warning、degraded）列出结果，只列前几条时注明「前 N/共 M」；
      再用 present_result 收尾（awaiting_intent_confirmation=true），由作者决定改动怎么往下传。`,
    ...routes,
    `Autonomy 映射：${autonomyHints[session.permissionMode ?? PERMISSION_MODE_DEFAULT]}`,
    "办完用 present_result 收尾：awaiting_intent_confirmation=true，并写 summary。",
  ];
}

/**
 * Sent whole with any stale field, since the kinds of impact are not known until diagnose_impacts
 * has run.
 */
const routes = [
  "涟漪执行路由（拿到 diagnose_impacts findings 后按 impactType 路由到既有工具，非新建执行器）：",
  paragraph`- conflict/contradiction（计划和已有内容冲突）：提议改计划。场景结构用 scene_graph_update（有界动作补丁，待审）；
    字段用各自的更新工具：outline_update、overview_update、genre_contract_update、info_release_map_update、
    promise_ledger_update、emotion_curve_update。`,
  "- stale-derivative（派生数据过期）：提议用该字段的更新工具重新生成。",
  paragraph`- 正文冲突（findings 指向已写的场景）：定向改稿。先用 chapter_read 读原文，只动冲突的那几句，用 rewrite_passage 逐段提出，
    作者看逐词对比后决定。整章都立不住了，和作者商定后才调 write_chapter 重写，新的目标写进 chapterBrief。`,
  "- opportunity（可以利用的机会）：用文字告诉作者，由作者定。",
  "- no-impact / no-events：不用动。no-events 要告诉作者：先提取世界状态，再诊断一次。",
  "- 忽略：作者说某场不受影响时，用 dismiss_stale_fields 清掉这些字段的 stale 标记（存为 false）。",
  "灰区（计划迁就正文，还是正文迁就新计划）：在回复里摆出两个选项，让作者选。",
];

/**
 * Keyed by each permission mode, so a new mode can't be added without its hint. A session without
 * a mode uses the shared default.
 */
const autonomyHints: Readonly<Record<PermissionMode, string>> = {
  auto: paragraph`全权模式：安全的派生改动（计划和结构的修订）可以用有界动作工具直接保存；
    大的创作改动先用 present_result 等作者确认。`,
  suggest: "半自动模式：所有改动都出补丁待审，正文修改走逐词对比。",
  readonly: "微操模式：只给建议，作者自己动手改，不用写入工具。",
};

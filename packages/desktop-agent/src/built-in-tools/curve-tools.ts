import { emotionCurveActionSchema, growthCurveActionSchema, pacingCurveActionSchema } from "@tessary/shared-contracts";
import { z } from "zod";
import type { ToolDefinition } from "../contracts/tool";
import { remoteToolProxy } from "../tools/define-tool";
import { joinAlikeActions } from "./join-alike-actions";
import { reviewedWrite } from "./reviewed-write";

/** The curves of growth, pacing and emotion. */
export const curveTools: readonly ToolDefinition[] = [
  remoteToolProxy({
    id: "growth_curve_update",
    class: "diff",
    description:
      "提议增量修改角色成长弧。成长弧是一个人由内而外的改变：从什么状态出发，带着什么旧伤或缺口，想要什么，其实需要什么，经过哪些转折，最后成为什么样的人。每个角色一条弧；几条弧并行、时间上重叠是常态，同一章里可以有几个人在变。转折点可以用 linked_episode_ids 锚到发生的那几集。",
    parameters: z.object({
      actions: z
        .array(growthCurveActionSchema)
        .min(1)
        .describe(
          "按顺序执行。add_curve：character_id（角色卡 id）和 start_state（起点状态）必填；wound_or_lack 旧伤或缺口，desire 他以为得到就会好的东西，need 他其实得学会或接受的事，turning_points 转折点，regressions 中途的倒退，end_state 终点状态，linked_episode_ids 整条弧涉及的集。角色已有弧时只改给出的字段。update_curve：character_id + patch，列表字段整个替换，不能换成别的角色。remove_curve：不存在则忽略。",
        ),
      ...reviewedWrite("plan"),
    }),
  }),
  remoteToolProxy({
    id: "pacing_curve_update",
    class: "diff",
    description:
      "提议增量修改节奏曲线。一个节奏点给一集、一章或一场定下叙事张力：强度 0 到 10，可再注明信息密度、动作强度、喘息程度。用来安排全书哪里绷紧、哪里放松。读者该有什么情绪，用 emotion_curve_update。",
    parameters: z.object({
      actions: z
        .array(joinAlikeActions(pacingCurveActionSchema))
        .min(1)
        .describe(
          "按顺序执行，同一个 refId 以最后一条为准。add_point：写入或整个替换这个 refId 的点；update_point：没有给的项留着不动；refId 是集、章或场的 id，intensity 必填；informationDensity 信息密度、actionLevel 动作强度、recoveryLevel 喘息程度都是 0 到 10，note 写为什么。remove_point：删除 refId 的点。",
        ),
      ...reviewedWrite("plan"),
    }),
  }),
  remoteToolProxy({
    id: "emotion_curve_update",
    class: "diff",
    description:
      "提议增量修改情绪目标弧。按场设定：这一场要把读者带进什么情绪，在场的人各是什么情绪。整章的情绪目标不写进曲线，直接在回复里说明。",
    parameters: z.object({
      actions: z
        .array(joinAlikeActions(emotionCurveActionSchema))
        .min(1)
        .describe(
          "按顺序执行，同一场以最后一条为准。add_point / update_point：写入或整个替换一场的目标；refId 是场景 id，必填；sceneMood 场景氛围，sceneVad 读者情绪的坐标，characters 在场人物的情绪（characterId 与 emotion 必填，emotionEnd 写离场时的情绪），note 附注。坐标 v 愉悦、a 激动、d 掌控，各为 -1 到 1；没有把握就不填，null 表示明确不设。remove_point：删除 refId 的目标。",
        ),
      ...reviewedWrite("plan"),
    }),
  }),
];

import {
  type AgentSession,
  BEHAVIOR_MODE_DEFAULT,
  type BehaviorMode,
  PERMISSION_MODE_DEFAULT,
  type PermissionMode,
} from "@tessary/shared-contracts";
import { creativePipelineGuide } from "./creative-pipeline-guide";
import { growthArcGuide, storyDecisionGuide } from "./growth-arc-guide";
import { paragraph } from "./paragraph";
import { settingGuide } from "./setting-guide";

/**
 * The last part of the leader's system prompt: how to behave in the session's modes, and what to offer the author on the
 * way from an idea to a book. It depends on the modes alone, so that the prompt stays the same from turn to turn and can
 * be cached. What changes goes into the session state snapshot.
 */
export function buildInteractionCapabilitySegment({
  behaviorMode = BEHAVIOR_MODE_DEFAULT,
  permissionMode = PERMISSION_MODE_DEFAULT,
}: Partial<Pick<AgentSession, "behaviorMode" | "permissionMode">>): string {
  return [
    "## Interaction Mode (Tessary 工作台)",
    ...behaviorLines[behaviorMode],
    closingTool,
    ...(behaviorMode === "discuss" ? [] : [autonomyLines[permissionMode]]),
    lockedFields,
    ...creativePipelineGuide(permissionMode),
    ...settingGuide,
    ...growthArcGuide,
    storyDecisionGuide,
  ].join("\n");
}

const closingContract = paragraph`收尾契约（plan/discuss 模式强制）：每次把结果摆到作者面前、停下来等回应之前，都要调用 present_result。
  复述了理解或提了方案、在等作者回话，传 awaiting_intent_confirmation=true；
  这一轮的事已经办完（例如问题答完了），传 false。漏了这一步，系统会把你退回来补。`;

const behaviorLines: Readonly<Record<BehaviorMode, readonly string[]>> = {
  normal: [],
  plan: [
    paragraph`Behavior mode = plan. 凡是会改动作品的新方向，先给一份简短的计划：目标、改哪里、分几步。作者点头再动手。
      作者确认了你提的计划，下一轮就直接执行，不再确认第二遍。`,
    closingContract,
  ],
  discuss: [
    paragraph`Behavior mode = discuss. 这一轮只聊，不动稿。在对话里弄清作者想要什么；只读、只讨论，不调用任何写入或出补丁的工具
      （如 chapter_write、rewrite_passage、outline_update、overview_update、write_file）。
      最后复述你的理解，问作者接下来想做什么。`,
    closingContract,
  ],
};

const closingTool = paragraph`present_result 是「收尾」工具：每轮最多调用一次，而且是这一轮的最后一个动作，调用后本轮结束，后面不会再有消息。
  说给作者听的话（讨论、解释、评议、提问、钩子）和这次调用写在同一条消息里；章节正文和改稿不写在这里。
  不要再补「等你回复」之类的零碎消息。`;

const autonomyLines: Readonly<Record<PermissionMode, string>> = {
  readonly: paragraph`Autonomy = 微操 (readonly): 这一轮什么都不写入。先复述作者的意图，再提建议；每一步由作者指挥。`,
  suggest: paragraph`Autonomy = 半自动 (suggest): 只用出补丁的工具，改动交作者审阅；不用直接写入的工具。
    要求有歧义时，先复述、确认，再出补丁。`,
  auto: paragraph`Autonomy = 全权 (auto): 所有工具都能用，作者给了方向就直接做。
    只在不可撤回的操作（如 git_commit）之前复述一遍意图。`,
};

const lockedFields = paragraph`Locked fields: project.yaml 可以用 read_file 读。field_metadata 里 locked 为 true 的创作字段是作者锁定的，
  不对它提补丁；看来非改不可时，告诉作者要改什么、为什么。`;

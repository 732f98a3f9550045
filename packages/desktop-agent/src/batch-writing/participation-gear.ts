/*
 * Stores how much the author wants to be asked and reports the setting back to the leader.
 * Parameters are checked first; then the session is updated and read again, so the answer shows
 * what is in force and not merely what was passed.
 */
import {
  BALANCED_ASK_CATEGORIES_DEFAULT,
  balancedAskCategorySchema,
  participationGearSchema,
  TRUST_ADJUDICATION_DEFAULT,
} from "@tessary/shared-contracts";
import { z } from "zod";
import type { ToolContext, ToolResult } from "../contracts/tool";
import { getSession, updateSessionParticipationGear } from "../sessions/session-store";
import { defineTool } from "../tools/define-tool";
import { withParameters } from "../tools/with-parameters";

const title = "set_participation_gear";

/**
 * Both options may be left out. An empty list of categories is refused, so balanced cannot be left
 * with nothing to ask about.
 */
export const setParticipationGearParams = z.object({
  gear: participationGearSchema.describe(
    "目标档位：smart（智能判轻重）/ steer（每场写前问）/ balanced（走向单等确认+圈类别命中问）/ hands_off（零问+验收清单）",
  ),
  balancedAskCategories: z
    .array(balancedAskCategorySchema)
    .min(1)
    .optional()
    .describe("balanced 档圈定的必问类别（缺省三项全；仅在需要收窄时提供）"),
  trustAdjudication: z
    .boolean()
    .optional()
    .describe(
      "hands_off 档灰区处置：false=仍停下问（安全默认）/ true=信任裁决器初审继续。BLOCK 硬违规任何配置都不豁免。",
    ),
});

/** How much the leader asks the author, as the author told it in the conversation. */
export const setParticipationGearTool = defineTool({
  id: title,
  class: "read",
  description:
    "设置本会话参与档位（作者在对话里说「切到掌舵档」「放手跑」等时调）。Session 级持久化；批量中途切档下一场生效（不回改已写场）。批量协议段（各档问什么/何时问）在下一轮系统提示词中生效。",
  parameters: setParticipationGearParams,
  execute: withParameters(
    setParticipationGearParams,
    ({ gear: wanted, ...options }, { sessionId }: ToolContext): ToolResult => {
      // Checked before the update, which needs an existing session.
      if (!getSession(sessionId)) return { title, output: "会话不存在，无法设置档位。", metadata: { ok: false } };
      updateSessionParticipationGear(sessionId, wanted, options);
      // An earlier choice may still hold: with direction_turn stored and no categories given now,
      // direction_turn is reported. The defaults fill in only what the session has not set.
      const {
        participationGear: gear = wanted,
        balancedAskCategories: categories = BALANCED_ASK_CATEGORIES_DEFAULT,
        trustAdjudication: isTrusted = TRUST_ADJUDICATION_DEFAULT,
      } = getSession(sessionId) ?? {};
      const handling = isTrusted ? "（信裁决器初审；BLOCK 硬违规仍必停）" : "（仍停下问，安全默认）";
      // One entry for each gear, so a new gear needs its own. Smart and steer have no options to
      // report.
      const details = {
        balanced: `balanced 圈定必问类别：${categories.join(" / ")}。`,
        hands_off: `灰区处置 trustAdjudication=${isTrusted}${handling}。`,
        smart: "",
        steer: "",
      };
      return {
        title: `set_participation_gear: ${gear}`,
        output: `参与档位已设置为 ${gear}（下一轮/下一场生效）。${details[gear]}请向作者确认已切换。`,
      };
    },
    (error) => ({ title, output: `Error: ${z.prettifyError(error)}` }),
  ),
});

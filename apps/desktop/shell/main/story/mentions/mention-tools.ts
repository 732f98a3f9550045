/*
 * Offers three tools on the mention ledger: one reads it in three views, one records an episode
 * and one withdraws trust from what the writer declared for it. Each is wrapped so that its work
 * runs only with a registered project, whose id and folder the wrapper hands in. The work itself
 * lies in the views, the recording core and the store; what happens here is the choice among them
 * and the wording of the reply, with the same facts repeated as metadata for programs.
 */
import {
  degradeEpisodeMentionsRequestSchema,
  queryMentionsRequestSchema,
  recordEpisodeMentionsRequestSchema,
} from "@tessary/shared-contracts";
import { z } from "zod";
import type { ToolHandlers } from "../../workspace/tool-calls/checked-handler";
import { type RegisteredProjectNeeds, registeredProjectTool } from "../../workspace/tool-calls/registered-project";
import type { WorldStore } from "../world-state/world-store";
import { gapView } from "./gap-view";
import { ledgerView } from "./ledger-view";
import type { MentionStore } from "./mention-store";
import { type RecordedMentions, type RecordMentionsNeeds, recordEpisodeMentionsCore } from "./record-mentions";
import { signalsView } from "./signals-view";

export interface MentionToolsNeeds extends RegisteredProjectNeeds, RecordMentionsNeeds {
  mentionStore: MentionStore;
  worldStore: WorldStore;
}

const UNREGISTERED = "当前项目未注册到数据库，无法访问出场账。";

/**
 * Typed by the outcomes of recording, so a new outcome does not compile until it has a note here.
 */
const SYNOPSIS_NOTES: Readonly<Record<RecordedMentions["synopsis"], string>> = {
  applied: "梗概已写入章摘要",
  no_summary_row: "章摘要行缺失，梗概未写入",
  no_declaration: "无申报，梗概不写入",
};

/** The tools on who appears where. */
export function createMentionTools(needs: MentionToolsNeeds): ToolHandlers {
  return new Map([
    registeredProjectTool(needs, {
      toolId: "query_mentions",
      parameters: queryMentionsRequestSchema,
      unregistered: "当前项目未注册到数据库，无法查询。",
      failure: { output: "出场账查询失败", reason: "query_failed" },
      // The view is split off first, and what remains is the filter. Signals take none of it, and
      // only the ledger view, also the fallback for any other value, is told the session, because
      // its reply differs for a model and a program.
      work({ view, ...filter }, { projectId, projectDir, sessionId }) {
        if (view === "signals") return signalsView(needs, projectId);
        if (view === "gap_stats") return gapView(needs, { projectId, projectDir }, filter);
        return ledgerView(needs, { projectId, projectDir, sessionId }, filter);
      },
    }),

    registeredProjectTool(needs, {
      toolId: "record_episode_mentions",
      parameters: recordEpisodeMentionsRequestSchema,
      unregistered: UNREGISTERED,
      failure: { output: "出场账登记失败", reason: "record_failed" },
      subject: ({ episodeId }) => ({ episodeId }),
      async work(request, { projectId, projectDir }) {
        const recorded = await recordEpisodeMentionsCore(needs, projectId, projectDir, request);
        const { episodeId, declaration } = request;
        const { rowCount, signals, synopsis, degradedReasons } = recorded;
        const source = declaration ? "含写手申报" : "保守账（无申报）";
        // Missing parts do not make the call fail: the reply keeps ok true and lists the reasons
        // after the synopsis note. With no reasons the string is empty and the sentence closes
        // normally.
        const reasons = degradedReasons.length > 0 ? `；⚠ ${degradedReasons.join("；")}` : "";
        const signalCounts: Record<string, number> = {};
        // A kind that did not occur has no key at all, so readers must treat an absent count as
        // zero. Two signals of one kind and one of another give counts of 2 and 1.
        for (const { kind } of signals) signalCounts[kind] = (signalCounts[kind] ?? 0) + 1;
        return {
          title: `record_episode_mentions: ${episodeId}`,
          output: `已登记 ${episodeId} 出场账 ${rowCount} 条（${source}；${SYNOPSIS_NOTES[synopsis]}${reasons}）。`,
          metadata: { ok: true, episodeId, rowCount, signals, signalCounts, synopsis, degradedReasons },
        };
      },
    }),

    registeredProjectTool(needs, {
      toolId: "degrade_episode_mentions",
      // The program says so of a chapter that could not be read whole.
      parameters: degradeEpisodeMentionsRequestSchema.extend({ isSameText: z.boolean().optional() }),
      unregistered: UNREGISTERED,
      failure: { output: "出场账降档失败", reason: "degrade_failed" },
      subject: ({ episodeId }) => ({ episodeId }),
      work({ episodeId, isSameText }, { projectId }) {
        const degraded = needs.mentionStore.degradeEpisodeMentions(projectId, episodeId, isSameText);
        // The note appears only if a synopsis was really marked; an episode without one still gets
        // a normal reply.
        const note = degraded.synopsisMarked ? "；章梗概已标注可能过时" : "";
        return {
          title: `degrade_episode_mentions: ${episodeId}`,
          output: `已将 ${episodeId} 出场账降为保守档（${degraded.changedRows} 行；申报通道清位，机械通道保留）${note}。`,
          metadata: { ok: true, episodeId, ...degraded },
        };
      },
    }),
  ]);
}

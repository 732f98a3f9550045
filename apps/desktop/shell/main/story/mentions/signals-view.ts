/*
 * Turns the stored signals of the three most recently recorded episodes into one bounded text
 * reply, or into a sentence of agreement when there are none.
 */
import { describeMentionSignal } from "@tessary/shared-contracts";
import type { ToolReply } from "../../workspace/tool-calls/tool-handler";
import { latestWithinBounds } from "../../workspace/tool-calls/tool-replies";
import type { MentionStore } from "./mention-store";

const MENTION_SIGNALS_RECENT_EPISODES = 3;

/** Where the cast that the writer declared and the last chapters disagree. */
export function signalsView(
  { mentionStore }: { mentionStore: Pick<MentionStore, "listRecentEpisodeMentionSignals"> },
  projectId: string,
): ToolReply {
  const episodes = mentionStore.listRecentEpisodeMentionSignals(projectId, MENTION_SIGNALS_RECENT_EPISODES);
  // The heading counts only these chapters: if three were fetched and one disagrees, it says 1.
  // The metadata below still carries all that were fetched, so a program can tell agreement from
  // no record.
  const disagreeing = episodes.filter(({ signals }) => signals.length > 0);
  const lines = disagreeing.flatMap(({ signals }) => signals.map(describeMentionSignal));
  return {
    title: `query_mentions: signals (${lines.length})`,
    output:
      lines.length === 0
        ? "最近几章的写手人物表申报与实际落笔全部对得上（或近期章尚未记账——出场账随写作逐章建立）。"
        : latestWithinBounds(
            lines,
            (kept) =>
              [
                `## 申报对拍信号（最近 ${disagreeing.length} 章内有记录的章）`,
                ...kept,
                "_以上为机械对拍事实；要不要处理（补报/补卡/补别名/修计划）由你结合剧情与作者意图判断。_",
              ].join("\n"),
            "可传 view=ledger 和 episode_id 逐章查看。",
          ),
    metadata: { ok: true, view: "signals", episodes },
  };
}

/*
 * Offers the feedback ledger as two tools, one that writes a single artifact and one that reads an
 * episode's artifacts back. registeredProjectTool builds both from a schema, the texts for refusal
 * and failure, and a work function that gets the parsed request along with the project's registry
 * id. The ledger itself is created once per set of tools and shared by the two.
 */
import { feedbackLedgerReadRequestSchema, feedbackLedgerWriteRequestSchema } from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../ground/database/connection";
import { type RegisteredProjectNeeds, registeredProjectTool } from "../../workspace/tool-calls/registered-project";
import type { ToolHandler } from "../../workspace/tool-calls/tool-handler";
import { createFeedbackLedger } from "./feedback-ledger";

export interface FeedbackToolNeeds extends RegisteredProjectNeeds {
  database: Pick<StoryDatabase, "getDb">;
}

const unregistered = "当前项目未注册到数据库，无法访问反馈账本。";

/** The reviews of a chapter's run, kept for the run of the next one. */
export function createFeedbackTools(needs: FeedbackToolNeeds): [toolId: string, handler: ToolHandler][] {
  const { upsertFeedbackLedger, readFeedbackLedger, readEpisodeFeedback } = createFeedbackLedger(needs.database);
  return [
    registeredProjectTool(needs, {
      toolId: "feedback_ledger_write",
      parameters: feedbackLedgerWriteRequestSchema,
      unregistered,
      failure: { output: "反馈账本写入失败", reason: "write_failed" },
      subject: ({ episodeId, artifactKey }) => ({ episodeId, artifactKey }),
      // Rows are filed under the registry id and not the project's folder. Writing the same
      // episode and key again leaves one row, with the newer payload.
      work({ episodeId, artifactKey, payload }, { projectId }) {
        upsertFeedbackLedger(projectId, episodeId, artifactKey, payload);
        return {
          title: `feedback_ledger_write: ${episodeId}/${artifactKey}`,
          output: `已写入反馈账本（episode=${episodeId}, key=${artifactKey}）。`,
          metadata: { ok: true, episodeId, artifactKey },
        };
      },
    }),
    registeredProjectTool(needs, {
      toolId: "feedback_ledger_read",
      parameters: feedbackLedgerReadRequestSchema,
      unregistered,
      failure: { output: "反馈账本读取失败", reason: "read_failed" },
      subject: ({ episodeId }) => ({ episodeId }),
      work({ episodeId, artifactKey }, { projectId }) {
        // Without a key the text lists just keys and times, to keep it short; the payloads travel
        // in metadata.entries.
        if (!artifactKey) {
          const entries = readEpisodeFeedback(projectId, episodeId);
          const lines = entries.map((entry) => `- ${entry.artifactKey}（${entry.producedAt}）`);
          return {
            title: `feedback_ledger_read: ${episodeId} (${entries.length})`,
            output:
              entries.length > 0
                ? [`## ${episodeId} 反馈账本`, ...lines].join("\n")
                : `未找到反馈账本记录（episode=${episodeId}）。`,
            metadata: { ok: true, episodeId, count: entries.length, entries },
          };
        }
        // Null instead of undefined keeps the entry field in the metadata, so a caller can see
        // that the lookup ran and found nothing.
        const entry = readFeedbackLedger(projectId, episodeId, artifactKey) ?? null;
        // A missing entry and a corrupt one both give "null" here. The output tells them apart,
        // because it prints the payload just for an entry that exists.
        const payload = JSON.stringify(entry?.payload ?? null, null, 2);
        return {
          title: `feedback_ledger_read: ${episodeId}/${artifactKey}`,
          output: entry
            ? `## ${episodeId}/${artifactKey}\n\`\`\`json\n${payload}\n\`\`\``
            : `未找到反馈账本记录（episode=${episodeId}, key=${artifactKey}）。`,
          metadata: { ok: true, episodeId, artifactKey, entry },
        };
      },
    }),
  ];
}

/*
 * Puts the summary tools, the mention tools and the handling of rewritten chapters over one set of
 * indexed projects. A test fills the project with `plan` and `tell`, runs a tool by its id with
 * `call`, and reads the outcome from the stores or from `entries`.
 */
import { type ProjectDocument, projectDocumentSchema, type WorldPatchInput } from "@tessary/shared-contracts";
import { createSummaryTools } from "../../apps/desktop/shell/main/story/chapter-summaries/summary-tools";
import {
  createMentionLedgerDegrade,
  createOutsideRewriteNotice,
} from "../../apps/desktop/shell/main/story/mentions/chapter-rewritten";
import { createMentionStore } from "../../apps/desktop/shell/main/story/mentions/mention-store";
import { createMentionTools } from "../../apps/desktop/shell/main/story/mentions/mention-tools";
import { createEmptyProjectDocument } from "../../apps/desktop/shell/main/workspace/project-document/new-document";
import { createRecordedLog } from "./recorded-log";
import { openIndexedProjects } from "./story-index-in-folders";

export type ChapterLedgers = Awaited<ReturnType<typeof openChapterLedgers>>;

/** A registered project with what is known of its chapters: summaries and mentions, over a real database and index. */
export async function openChapterLedgers() {
  // The notice needs the mention store, which needs these projects, so it is made last. The arrow
  // function looks it up only when called; passing the constant itself would throw here, before it
  // is initialised.
  const projects = await openIndexedProjects({ onOtherText: (...chapter) => noteOutsideRewrite(...chapter) });
  const { log, entries } = createRecordedLog();
  const { folder, projectId } = projects.addProject("长夜");
  const mentionStore = createMentionStore({ ...projects, log });
  // Tools and degrading get the same mention store, so each sees what the other has written.
  const needs = { ...projects, mentionStore, log };
  const tools = new Map([...createSummaryTools(needs), ...createMentionTools(needs)]);
  const degradeMentions = createMentionLedgerDegrade(needs);
  const noteOutsideRewrite = createOutsideRewriteNotice(degradeMentions);
  return {
    ...projects,
    folder,
    projectId,
    mentionStore,
    degradeMentions,
    /** What the log file would hold. */
    entries,

    plan: (fields: object) => {
      // Starts from an empty document each time, so fields of an earlier call are gone. Fields
      // that break the schema throw here, before anything is saved.
      const document: ProjectDocument = projectDocumentSchema.parse({
        ...createEmptyProjectDocument("长夜"),
        ...fields,
      });
      projects.projectDocuments.saveProject(folder, document);
    },

    /** What was read from a chapter at one story time. */
    tell(episodeId: string, storyTime: number, patches: Partial<WorldPatchInput>[], subjects: object[] = []): void {
      // Each patch is laid over a complete default, so a test names only what matters to it.
      // `tell("ep-1", 3, [{ value: "船" }])` stores slice "ep-1:3", in which "/at" of "lin" is
      // replaced by "船".
      projects.worldStore.insertWorldSlice(
        projectId,
        { id: `${episodeId}:${storyTime}`, episodeId, storyTime, title: "夜" },
        patches.map((patch) => ({
          subjectId: "lin",
          path: "/at",
          op: "replace",
          value: "桥",
          axis: "physical",
          ...patch,
        })),
        subjects as { id: string; type: string }[],
        "derived",
      );
    },

    // `more` comes last and can put another session or folder in place of the defaults. An unknown
    // id rejects the promise instead of throwing at once, as the function is async.
    async call(toolId: string, params: unknown, more: { sessionId?: string; projectDir?: string } = {}) {
      const handler = tools.get(toolId);
      if (!handler) throw new Error(`No tool ${toolId}`);
      return handler({ params, projectDir: folder, sessionId: "", abort: new AbortController().signal, ...more });
    },
  };
}

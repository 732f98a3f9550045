/*
 * Checks both halves of turning a finished run's draft into a chapter. buildChapterAccept reads
 * the run's artifacts and yields either an acceptance or a reason to skip;
 * acceptChapterCandidateCore lands a candidate in a project document and returns the file's text,
 * the chapter's new record and the updated document. The fixtures are shared between the tests, so
 * no call may change them.
 */
import { expect, test } from "vitest";
import { projectDocumentSchema } from "../project-document/project-document";
import { storyDecisionSchema } from "../story-ledgers/story-decisions";
import { acceptChapterCandidateCore } from "./accept-candidate";
import { buildChapterAccept } from "./chapter-acceptance";

const nowISO = "2031-05-04T08:00:00.000Z";
const context = {
  nowISO,
  episodeId: "e1",
  document: { episode_outlines: [{ id: "e1", index: 0 }], novel: { chapters: [{ id: "第01章" }] } },
};
/**
 * The text has six characters with its full stop, so an expected count of 6 shows that the draft's
 * own 5 is not taken over.
 */
const draft = { text: "雨下了一夜。", title: "雨夜", wordCount: 5 };

/**
 * The first chapter has a section with a file and a summary marked as the user's; the second has
 * no section, so there is no file for a text to land in.
 */
const project = projectDocumentSchema.parse({
  meta: { id: "p", name: "雨", type: "novel", version: 3, created_at: nowISO, updated_at: nowISO },
  storyboard: { shots: [] },
  novel: {
    chapters: [
      {
        id: "第01章",
        title: "旧题",
        sort_order: 0,
        summary: "作者的梗概",
        summary_source: "user",
        status: "final",
        word_count: 900,
        sections: [{ id: "s", sort_order: 0, content_file: "chapters/第01章.md", word_count: 900 }],
      },
      { id: "空章", title: "空章", sort_order: 1 },
    ],
  },
});
const landing = { project, chapterId: "第01章", runId: "r1", nowISO };

test("a finished run hands its draft to the episode's chapter", () => {
  const route_decision = { decision: "accept_as_truth", deviation: false };
  expect(buildChapterAccept({ runId: "r1", artifacts: { "draft.initial": draft, route_decision } }, context)).toEqual({
    chapterId: "第01章",
    episodeId: "e1",
    candidate: { content: "雨下了一夜。", title: "雨夜", wordCount: 6 },
    runId: "r1",
  });
});

test("a departure from the plan that the author confirmed is recorded as such", () => {
  const route_decision = { decision: "escalate_user", reason: "凶手换人", deviation: true };
  const acceptance = buildChapterAccept(
    { runId: "r1", artifacts: { "draft.initial": draft, route_decision } },
    context,
  );
  const [decision] = "storyDecisions" in acceptance ? (acceptance.storyDecisions ?? []) : [];
  expect(decision).toMatchObject({ id: "accept-r1", reason: "凶手换人", source: "escalate_accepted" });
  // Parsing gives back an equal value: the built decision already holds whatever the schema would
  // fill in, and nothing that it would drop.
  expect(storyDecisionSchema.parse(decision)).toEqual(decision);
});

// The time is checked before the draft, so the first row, which lacks both, reports the time. In
// the last row the draft is usable, but the empty document offers no chapter.
test.each([
  ["no-nowiso", {}, { ...context, nowISO: "" }],
  ["no-draft", { "draft.initial": { text: "" } }, context],
  ["no-draft", { "draft.initial": { text: " \n" } }, context],
  ["no-draft", { "draft.initial": [draft] }, context],
  ["no-chapter", { "draft.initial": draft }, { ...context, document: {} }],
])("acceptance is skipped with %s", (skipReason, artifacts, given) => {
  expect(buildChapterAccept({ runId: "r1", artifacts }, given)).toEqual({ skipReason });
});

test("a landed candidate updates the chapter's record and leaves the given document alone", () => {
  const before = structuredClone(project);
  const storyDecisions = [
    storyDecisionSchema.parse({ id: "d", summary: "改", reason: "因", risk: "险", createdAt: nowISO }),
  ];
  const candidate = { content: "雨下了一夜。", title: "雨夜", summary: "下雨", wordCount: 5 };
  const landed = acceptChapterCandidateCore({ ...landing, candidate, storyDecisions });
  expect(landed).toMatchObject({ mdPath: "chapters/第01章.md", mdContent: "雨下了一夜。" });
  expect(landed?.chapterMeta).toEqual({
    title: "雨夜",
    summary: "下雨",
    summary_source: "ai",
    word_count: 5,
    status: "draft",
    last_run_id: "r1",
    generated_at: nowISO,
  });
  expect(landed?.updatedProject.novel?.chapters[0]).toMatchObject({ title: "雨夜", sections: [{ word_count: 5 }] });
  expect(landed?.updatedProject.novel?.story_decisions).toEqual(storyDecisions);
  // Equality with the deep copy shows that nothing nested was changed in place either.
  expect(project).toEqual(before);

  // Landing the same candidate on its own result must change nothing more; the decision "d", for
  // one, is not listed twice.
  const again = landed && { ...landing, project: landed.updatedProject, candidate, storyDecisions };
  expect(again && acceptChapterCandidateCore(again)?.updatedProject).toEqual(landed?.updatedProject);
  // The first landing marked the summary as "ai", so a new text that brings none drops it instead
  // of keeping a summary of the former text.
  const withoutSummary = again && acceptChapterCandidateCore({ ...again, candidate: { content: "雨停了。" } });
  expect(withoutSummary?.updatedProject.novel?.chapters[0]).not.toHaveProperty("summary");
});

test("what a candidate does not name, or names in a form the document refuses, stays as it was", () => {
  // An empty title and a count of 1.5 are treated as if they had not been named, so the old title
  // and the 900 stand.
  for (const candidate of [{ content: "雨。" }, { content: "雨。", title: "", wordCount: 1.5 }]) {
    const landed = acceptChapterCandidateCore({ ...landing, candidate });
    expect(landed?.chapterMeta).toMatchObject({ title: "旧题", summary_source: "user", word_count: 900 });
    expect(projectDocumentSchema.safeParse(landed?.updatedProject).success).toBe(true);
  }
});

test.each(["空章", "没有的章"])("nothing lands in %s", (chapterId) => {
  expect(acceptChapterCandidateCore({ ...landing, chapterId, candidate: { content: "雨。" } })).toBeUndefined();
});

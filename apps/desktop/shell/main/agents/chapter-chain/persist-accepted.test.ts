/*
 * Runs the persistence step on real files in a temporary folder, with a hand-made run record in
 * place of a workflow runtime. Each test gives a partial summary and a mode to one helper, which
 * saves a project, builds the landing and the accept builder, and returns the summary after the
 * step has changed it. The tests then look at three places: the summary, the files on disk and the
 * events told to the page.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import {
  type ChainRunSummary,
  createAcceptBuilder,
  type RunSnapshot,
  type WorkflowRuntime,
} from "@tessary/desktop-agent";
import { type Chapter, episodeOutlineSchema, type ToolEvent } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { openProjectDocuments } from "../../../../../../tests/support/project-documents";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { createEmptyProjectDocument } from "../../workspace/project-document/new-document";
import { createChapterLanding } from "./accept-chapter";
import { type PersistenceOptions, persistChapterAcceptIfNeeded } from "./persist-accepted";

let home: string;
let projectPath: string;
let told: ToolEvent[];
/**
 * Stands in for the degrading of the mention ledger. It outlives the single test, so its calls are
 * cleared before each one; otherwise the exact call count below would include earlier tests.
 */
const noteRewritten = vi.fn(async () => undefined);

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "persist-accepted-"));
  projectPath = join(home, "长夜");
  told = [];
  noteRewritten.mockClear();
});
afterEach(() => rmSync(home, { recursive: true }));

// As in projects that were made by earlier versions.
const chapter: Chapter = {
  id: "c1",
  title: "旧题",
  sort_order: 0,
  sections: [{ id: "s1", sort_order: 0, content_file: "chapters/001.md" }],
};

/**
 * Passing an empty chapter list makes the episode one that has no chapter yet.
 */
async function persist(summary: Partial<ChainRunSummary>, options: PersistenceOptions, chapters = [chapter]) {
  const { log } = createRecordedLog();
  const projectDocuments = openProjectDocuments(home);
  const toolEvents = { notifyUI: (event: ToolEvent) => void told.push(event) };
  mkdirSync(projectPath, { recursive: true });
  const episode_outlines = [episodeOutlineSchema.parse({ id: "e1", index: 0, title: "雨夜" })];
  const empty = createEmptyProjectDocument("长夜");
  // Saved before the landing runs, and with the same chapters that the accept builder gets below,
  // so that both agree on where the text belongs.
  projectDocuments.saveProject(projectPath, { ...empty, episode_outlines, novel: { chapters } });
  const landChapter = createChapterLanding({
    projectDocuments,
    toolEvents,
    degradeMentionLedgerForChapterFile: noteRewritten,
  });
  const draft = { title: "雨夜", text: "雨下了一夜。", wordCount: 6 };
  // The decision to write follows the status in the summary, not this one. The text to write comes
  // from draft.initial here, not from the summary's draftText.
  const record = { runId: "r1", projectPath, status: "error", artifacts: { "draft.initial": draft } };
  const run = {
    sessionId: "s",
    projectPath,
    tag: "test",
    stop: new AbortController().signal,
    emitChainEvent: () => undefined,
    runtime: { getChainSnapshot: () => record as unknown as RunSnapshot } as unknown as WorkflowRuntime,
    acceptance: createAcceptBuilder({
      episodeId: "e1",
      document: { episode_outlines: [{ id: "e1", index: 0 }], novel: { chapters } },
    }),
  };
  const written = { errors: [], draftTitle: draft.title, draftText: draft.text, draftWordCount: 6 };
  // The test's own fields come last and win; without a status of its own, a run counts as
  // completed. The errors array is new on each call, because the step pushes into it.
  const whole: ChainRunSummary = { status: "completed", ...written, ...summary };
  // Resolves to nothing: the outcome is read from `whole`, which is changed in place.
  await persistChapterAcceptIfNeeded({ landChapter, log }, run, whole, options);
  return whole;
}

const accepted = { decision: "accept_as_truth", reason: "" };
const escalated = { decision: "escalate_user", reason: "" };
/**
 * isTrusted matters just for an escalated decision; an accepted one is written or offered without
 * it.
 */
const direct = { mode: "direct", isTrusted: false } as const;
const review = { mode: "review", isTrusted: false } as const;

it("saves an accepted text in the chapter's own file when the ledgers could not read it", async () => {
  // A failed status would normally stop the writing. derivationStale lets it through: the text was
  // accepted, and it was the reading by the ledgers that failed.
  const failed = { status: "error", routeDecision: accepted, derivationStale: true } as const;
  expect(await persist(failed, direct)).toMatchObject({ chapterPersisted: true, errors: [] });
  expect(readFileSync(join(projectPath, "chapters", "001.md"), "utf8")).toBe("雨下了一夜。");
  // The section names its content_file, so the text must go there and not to a second file named
  // after the chapter id.
  expect(existsSync(join(projectPath, "chapters", "c1.md"))).toBe(false);
  expect(told).toMatchObject([
    { type: "chapter:changed", chapterId: "c1" },
    { type: "file:changed", path: "chapters/001.md" },
  ]);
  expect(noteRewritten).toHaveBeenCalledExactlyOnceWith(projectPath, "c1");
});

// The first two rows hold an accepted decision, but neither completed nor has derivationStale, so
// they stop silently. The escalated rows stop earlier for want of trust, and direct mode alone
// adds a message, having no conversation to show the decision in.
it.each<[string, Partial<ChainRunSummary>, PersistenceOptions, string[]]>([
  ["a run that waits", { status: "paused", routeDecision: accepted }, direct, []],
  ["a redo that failed before its text was judged", { status: "error", routeDecision: accepted }, direct, []],
  [
    "an escalation nobody decided on",
    { status: "paused", routeDecision: escalated },
    direct,
    ["灰区裁决：chapter_accept"],
  ],
  ["the same in a conversation", { routeDecision: escalated }, review, []],
])("writes nothing of %s, and says what is to be said", async (_case, summary, options, beginnings) => {
  const { errors, chapterPersisted } = await persist(summary, options);
  // Compares the whole list, so an empty expectation also demands that no error was added.
  expect(errors).toEqual(beginnings.map((text) => expect.stringContaining(text)));
  expect(chapterPersisted).toBeUndefined();
  expect(existsSync(join(projectPath, "chapters"))).toBe(false);
});

// With no chapter for the episode, the accepted chapterId equals the episodeId, and that is what
// makes the step create a place even in review mode.
it("only marks the place of a new chapter until the author has reviewed its text", async () => {
  const { chapter_accept, chapterPersisted } = await persist({ routeDecision: accepted }, review, []);
  // The file holds front matter and title alone, while the candidate below carries the same head
  // followed by the text. Index 0 gives order 0 and the number 01 in the name.
  expect(readFileSync(join(projectPath, "chapters", "第01章-雨夜.md"), "utf8")).toBe("---\norder: 0\n---\n\n# 雨夜\n");
  expect(chapter_accept).toMatchObject({
    chapterId: "第01章-雨夜",
    candidate: { content: "---\norder: 0\n---\n\n# 雨夜\n\n雨下了一夜。", wordCount: 6 },
  });
  expect(chapterPersisted).toBeUndefined();
});

/*
 * Checks what follows when a chapter's derived data is extracted anew: the toast, the patches that
 * wait for the author and the status that is read afterwards. Each case sets `answer`, which the
 * fake desktop returns, or throws if it is an `Error`. The store is the full app store, built
 * afresh for each case.
 */
import type { BrimelDesktop, ReExtractionAnswer } from "@tessary/shared-contracts";
import { beforeEach, expect, it } from "vitest";
import { installLocalStorage } from "../../../../../tests/support/local-storage";
import { type AppStore, createAppStore } from "../app-store";
import { useToastStore } from "../toasts";

let store: AppStore;
let asked: string[];
let answer: ReExtractionAnswer | Error;

beforeEach(() => {
  installLocalStorage();
  asked = [];
  // Stands in for the models that read the chapter.
  const desktop = {
    chapterDerivationStatus: async () => ({ chapters: [{ chapterId: "c1", stale: false }] }),
    reExtractChapter: async ({ chapterId }: { chapterId: string }) => {
      // Noted before the answer, so failed requests are counted too.
      asked.push(chapterId);
      if (answer instanceof Error) throw answer;
      return answer;
    },
  };
  store = createAppStore(desktop as unknown as BrimelDesktop);
  store.setState({ currentProject: { path: "/a", name: "长夜", type: "novel" }, resolvedLocale: "zh-CN" });
  useToastStore.setState({ toasts: [] });
});

const patch = { field: "scene_graph", action: "set", data: {}, fieldVersion: 1, generatedBy: "story_sync" } as const;
/**
 * A success that still leaves one patch for the author to decide on.
 */
const forReview: ReExtractionAnswer = { ok: true, storySyncReview: { note: "", patches: [patch] } };

it.each<[string, ReExtractionAnswer | Error, string | null, string, number]>([
  ["nothing to change", { ok: true }, null, "重提取完成：衍生状态已刷新", 0],
  [
    "a chapter run is at work",
    { ok: false, reason: "chain_run_active|heldBy=x" },
    null,
    "本项目写章链正在运行，请等待完成后再试",
    0,
  ],
  ["a failure", new Error("no model"), null, "重提取失败：no model", 0],
  ["patches for the author", forReview, "s1", "重提取完成：1 个设定补丁待审阅（对话栏）", 1],
  ["no conversation to show them in", forReview, null, "重提取完成，但当前无活跃会话承载审阅——反哺补丁未暂存", 0],
])("reads a chapter anew: %s", async (_, answered, agentSessionId, told, waiting) => {
  answer = answered;
  const { reExtractChapterDerivation } = store.getState();
  // Patches are kept by session; with null there is none to keep them under, and the toast has to
  // say so.
  store.setState({ agentSessionId });
  // Both calls start before either has an answer, and the second must not lead to another request
  // or another toast.
  await Promise.all([reExtractChapterDerivation("c1"), reExtractChapterDerivation("c1")]);
  expect(asked).toEqual(["c1"]);
  expect(useToastStore.getState().toasts.map(({ message }) => message)).toEqual([told]);
  // With no entry for "s1" the list counts as empty, which covers the cases where nothing may
  // wait.
  expect(store.getState().pendingPatchBySession.s1?.patch.patches ?? []).toHaveLength(waiting);
  // The chapter's status is expected in the store only after a success; a refusal or a thrown
  // error leaves the record empty.
  const isRead = !(answered instanceof Error) && answered.ok;
  expect(Object.keys(store.getState().chapterDerivationByChapter)).toEqual(isRead ? ["c1"] : []);
  // The mark of a running extraction must go in every case, after failures as well.
  expect(store.getState().chapterReExtracting).toEqual({});
});

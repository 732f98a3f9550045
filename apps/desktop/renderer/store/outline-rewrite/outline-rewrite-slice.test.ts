/*
 * Follows rewrite tasks through a hand-answered service: submission, polling and acceptance. The
 * two submissions overlap on purpose, to show that an older task falls silent once a newer one
 * starts.
 */
import type { BrimelDesktop } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import { answeredLater } from "../../../../../tests/support/answered-later";
import { installLocalStorage } from "../../../../../tests/support/local-storage";
import { createAppStore } from "../app-store";
import type { RewriteRequest, RewriteResult } from "./outline-rewrite-slice";

it("polls the newest task alone, and takes over its operations once", async () => {
  installLocalStorage();
  const { getState, setState } = createAppStore({} as BrimelDesktop);
  // With neither an adapter nor a project this resolves without doing anything.
  await getState().submitRewrite("更紧凑");
  setState({ currentProject: { path: "/书", name: "长夜", type: "novel", projectId: "1" } });
  const tasks = answeredLater<[RewriteRequest], { taskId: string }>();
  const results = answeredLater<[string], RewriteResult>();
  getState().setTaskAdapter({ submitTask: tasks.request, getTaskResult: results.request });

  const first = getState().submitRewrite("更紧凑");
  // Aborts the first task while its submission is still unanswered.
  const second = getState().submitRewrite("更舒缓");
  await tasks.asked[1]?.answer({ taskId: "b" });
  // The late id a arrives after the abort, so it is not polled and b stays the single request for
  // a result.
  await tasks.asked[0]?.answer({ taskId: "a" });
  await first;
  expect(results.asked.map(({ args }) => args)).toEqual([["b"]]);
  await results.asked[0]?.answer({ status: "completed", outputPayload: { operations: ["x"] } });
  await second;
  expect(getState().currentTask).toMatchObject({ request: { input: "更舒缓" }, result: { status: "completed" } });
  getState().acceptTaskResult();
  // The first acceptance has cleared the task, so this one finds no operations and x is not added
  // twice.
  getState().acceptTaskResult();
  expect(getState()).toMatchObject({ acceptedPatches: ["x"], currentTask: null });
});

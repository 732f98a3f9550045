/*
 * Follows one job id through two pipelines in a row, and records which handles were cancelled.
 */
import { expect, test } from "vitest";
import { createRunningPipelines } from "./running-pipelines";

test("a job has one pipeline, which stays until it has ended", async () => {
  const pipelines = createRunningPipelines();
  const cancelled: string[] = [];
  const register = (name: string) =>
    pipelines.registerInflightDeconPipeline("decon-1", { cancel: () => void cancelled.push(name) });
  expect(pipelines.cancelInflightDeconPipeline("decon-1")).toBe(false);

  const endFirst = register("first");
  expect(register("refused")).toBeUndefined();
  expect(pipelines.cancelInflightDeconPipeline("decon-1")).toBe(true);
  // Cancelling only asks: the place stays taken until the pipeline reports its end.
  expect(pipelines.isDeconPipelineInflight("decon-1")).toBe(true);

  const next = pipelines.whenDeconPipelineEnds("decon-1").then(() => register("second"));
  endFirst?.();
  expect(await next).toBeDefined();
  // A second call of the first end must not remove the second pipeline, or the cancel below would
  // reach nobody.
  endFirst?.();
  pipelines.cancelInflightDeconPipeline("decon-1");
  expect(cancelled).toEqual(["first", "second"]);
});

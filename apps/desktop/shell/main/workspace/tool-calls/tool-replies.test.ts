/*
 * Runs a tool built by `registeredProjectTool` against a fake registry, then checks the helpers
 * that bound how much text a tool hands back. The calls of the first test share one handler and
 * one recorded log, so the log is compared once, after the last call, in the order of the calls.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import { z } from "zod";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { registeredProjectTool } from "./registered-project";
import { beginningWithinBounds, fitsConversation, latestWithinBounds, MOST_OUTPUT_CHARACTERS } from "./tool-replies";

const { log, entries: logged } = createRecordedLog();
/**
 * Knows the folder only without a trailing slash, while `call` passes one by default: a project is
 * found only if the path is resolved before the lookup.
 */
const projectRepository = {
  getProject: (folder: string) => (folder === "/home/长夜" ? ({ projectId: "00007" } as never) : undefined),
};
const [, handler] = registeredProjectTool(
  { projectRepository, log },
  {
    toolId: "query_lamps",
    parameters: z.object({ id: z.string() }).refine(({ id }) => id !== "all", "一次只查一盏灯"),
    unregistered: "当前项目未注册到数据库，无法查询。",
    failure: { output: "灯查询失败", reason: "query_failed" },
    subject: ({ id }) => ({ id }),
    work({ id }, { projectId }) {
      if (id === "broken") throw new Error("disk I/O error");
      return { title: id, output: projectId };
    },
  },
);
const call = (params: unknown, projectDir = "/home/长夜/") =>
  handler({ params, projectDir, sessionId: "", abort: new AbortController().signal });

it("answers wrong parameters before it looks for the project, and a thrown error as a failure", async () => {
  const refused = (output: string, metadata: object) => ({
    title: "query_lamps",
    output,
    metadata: { ok: false, ...metadata },
  });
  expect(await call({ id: "lamp" })).toEqual({ title: "lamp", output: "00007" });
  // Both the id and the folder are wrong here, and the parameters are answered for first.
  expect(await call({ id: "all" }, "/elsewhere")).toEqual(
    refused("参数无效: 一次只查一盏灯", { reason: "invalid_params" }),
  );
  expect(await call(undefined)).toMatchObject({ output: expect.stringMatching(/^参数无效: id: /) });
  expect(await call({ id: "lamp" }, "/elsewhere")).toEqual(
    refused("当前项目未注册到数据库，无法查询。", { reason: "project_not_registered" }),
  );
  expect(await call({ id: "broken" })).toEqual(
    refused("灯查询失败: disk I/O error", { reason: "query_failed", error: "disk I/O error" }),
  );
  // Five calls leave three entries, since a folder that is not registered is refused without a
  // warning.
  expect(logged).toMatchObject([
    { msg: "query_lamps: invalid params", err: "一次只查一盏灯" },
    { msg: "query_lamps: invalid params" },
    { msg: "query_lamps failed", projectId: "00007", id: "broken", err: "disk I/O error" },
  ]);
});

it("keeps whole entries, as many of the latest as fit", () => {
  const write = (kept: readonly string[]) => JSON.stringify(kept);
  const lengths = fc.array(fc.integer({ min: 0, max: 40_000 }), { maxLength: 40 });
  fc.assert(
    fc.property(lengths, (sizes) => {
      const entries = sizes.map((size) => "雨".repeat(size));
      const output = latestWithinBounds(entries, write, "可传 episodeId。");
      expect(output.length).toBeLessThanOrEqual(MOST_OUTPUT_CHARACTERS);
      const [, list = "", omitted = "0"] = /^(.*)(?:\n.*更早的 (\d+) 项.*)?$/.exec(output) ?? [];
      const leftOut = Number(omitted);
      expect(list).toBe(write(entries.slice(leftOut)));
      // One more entry must not have fitted. The search stops at 59,700 characters to leave room
      // for the note, so 59,000 is a slightly looser limit. Two entries of 40,000 make 80,007
      // characters of JSON: the last is kept and 1 is reported as left out.
      if (leftOut > 0) expect(write(entries.slice(leftOut - 1)).length).toBeGreaterThan(MOST_OUTPUT_CHARACTERS - 1000);
    }),
  );
});

it("cuts a text between characters, and says what is missing", () => {
  // Each lantern takes two UTF-16 units, and the one unit before them puts every pair at an odd
  // offset. A plain cut at 59,700 would therefore split a pair and leave a lone surrogate.
  const text = `雨${"🏮".repeat(40_000)}`;
  const output = beginningWithinBounds(text, "可用 read_file 续读。");
  expect(output.length).toBeLessThanOrEqual(MOST_OUTPUT_CHARACTERS);
  expect(output).not.toMatch(/\p{Surrogate}/u);
  expect(output).toContain("可用 read_file 续读。");
  expect(beginningWithinBounds("雨停了。", "")).toBe("雨停了。");
});

it("keeps large results out of a conversation, but not from programs", () => {
  // With its quotes each slice counts 600,002 characters, so one stays below the million and two
  // exceed it.
  const slices = ["雨".repeat(600_000), "雪".repeat(600_000)];
  expect(fitsConversation("s", slices)).toBe(false);
  expect(fitsConversation("s", slices.slice(1))).toBe(true);
  expect(fitsConversation("", slices)).toBe(true);
});

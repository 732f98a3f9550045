/*
 * Follows `rebuildStoryIndex` through its endings: no project, success, refusal and a thrown
 * error. Each step reads the latest toast, and the calls to `getIndexStatus` show when the status
 * was fetched.
 */
import type { BrimelDesktop, IndexRebuildReply } from "@tessary/shared-contracts";
import { expect, it, vi } from "vitest";
import { installLocalStorage } from "../../../../../tests/support/local-storage";
import { createAppStore } from "../app-store";
import { useToastStore } from "../toasts";

it("tells how a rebuild ended, and reads the status anew after every answer", async () => {
  installLocalStorage();
  const getIndexStatus = vi.fn(async () => ({ sweepInflight: true }));
  const rebuildStoryIndex = vi.fn<() => Promise<IndexRebuildReply>>();
  const { getState, setState } = createAppStore({ getIndexStatus, rebuildStoryIndex } as unknown as BrimelDesktop);
  const lastToast = () => useToastStore.getState().toasts.at(-1)?.message;
  // The expected messages below are the Chinese ones, so the locale is fixed first.
  setState({ resolvedLocale: "zh-CN" });
  await getState().rebuildStoryIndex();
  expect(rebuildStoryIndex).not.toHaveBeenCalled();
  expect(lastToast()).toBe("找不到当前项目的路径，请重新打开项目后再试。");

  setState({ currentProject: { path: "/书", name: "长夜", type: "novel", projectId: "1" } });
  rebuildStoryIndex.mockResolvedValue({ ok: true, reindexed: 12, dimChanged: false, newDim: null });
  await getState().rebuildStoryIndex();
  expect(lastToast()).toBe("设定索引已重建，共 12 条。");
  rebuildStoryIndex.mockResolvedValue({ ok: false, error: "sweep-in-progress" });
  await getState().rebuildStoryIndex();
  expect(lastToast()).toMatch("后台索引重建正在进行中");
  // One read for the success and one for the refusal: a refusal is an answer too.
  expect(getIndexStatus).toHaveBeenCalledTimes(2);

  rebuildStoryIndex.mockRejectedValue(new Error("disk"));
  await getState().rebuildStoryIndex();
  expect(lastToast()).toBe("重建过程中发生异常，请查看日志。");
  // The rejected call gave no answer, so the count stays at 2.
  expect(getIndexStatus).toHaveBeenCalledTimes(2);
  // Even after the error the rebuilding mark is cleared, and the status from the earlier read is
  // kept.
  expect(getState()).toMatchObject({ indexRebuilding: null, indexStatus: { sweepInflight: true } });
});

/*
 * Feeds the loader a scripted row of probe results and checks two things together: how it ends,
 * and how many pauses it took to get there.
 */
import { expect, test } from "vitest";
import type { RegisteredSource } from "../../materials/material-store";
import { loadExtractableMaterial } from "./wait-for-chapters";

type Probe = Pick<RegisteredSource, "status"> & { chapters?: number; contentHash?: string };

const failed: Probe = { status: "failed" };
const pending: Probe = { status: "pending" };

// In the third row the pending probe leaves the streak of failures as it is, so the fourth probe
// makes three. In the fourth row the new hash starts the count again, and all ten attempts are
// used.
test.each<{ probes: (Probe | undefined)[]; waits: number; outcome: string }>([
  { probes: [pending, { status: "ready", chapters: 3 }], waits: 1, outcome: "3" },
  { probes: [{ status: "ready" }], waits: 0, outcome: "状态 ready 且零章" },
  { probes: [failed, pending, failed, failed], waits: 3, outcome: "连续 3 次探针快照一致" },
  { probes: [failed, failed, { ...failed, contentHash: "new" }, pending], waits: 9, outcome: "重试 10 次后" },
  { probes: [undefined], waits: 9, outcome: "材料 mat-1 不存在（或已删除）" },
])("waits as long as chapters may still come: $outcome", async ({ probes, waits, outcome }) => {
  let probed = 0;
  let waited = 0;
  const loaded = await loadExtractableMaterial("mat-1", {
    getRegisteredSource() {
      // The last probe of a row is repeated for as long as the loader asks.
      const probe = probes[Math.min(probed, probes.length - 1)];
      probed += 1;
      const chapters = Array.from({ length: probe?.chapters ?? 0 }, () => ({}));
      return (
        probe && ({ name: "小说", materialId: "mat-1", contentHash: "old", ...probe, chapters } as RegisteredSource)
      );
    },
    waitMs: async () => void waited++,
  });
  expect(loaded.ok ? String(loaded.material.chapters.length) : loaded.message).toContain(outcome);
  expect(waited).toBe(waits);
});

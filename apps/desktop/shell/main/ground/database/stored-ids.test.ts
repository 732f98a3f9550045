/*
 * Checks, on a real database in a temporary folder, that ids shared by several projects neither
 * collide nor change. Random writes and removals go through `storedId` into the slice table and
 * alike into a plain map, and reading back through `plainId` must give that map.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import fc from "fast-check";
import { expect, it } from "vitest";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { createDatabase } from "./connection";
import { plainId, storedId } from "./stored-ids";

it("gives every project its own row for an id that they share, and the id back", () => {
  const home = mkdtempSync(join(tmpdir(), "stored-ids-"));
  const database = createDatabase({ dataHome: home, resourcesDir: home, log: createRecordedLog().log });
  const db = database.getDb();
  const write = db.prepare(
    `INSERT INTO tessary_world_slice (id, project_id, story_time, title) VALUES (?, ?, 0, ?)
     ON CONFLICT (id) DO UPDATE SET title = excluded.title`,
  );
  const remove = db.prepare("DELETE FROM tessary_world_slice WHERE id = ?");
  const read = db.prepare(`SELECT project_id || ' ' || ${plainId("id")}, title FROM tessary_world_slice`).raw();

  // The ids are chosen to clash: "桥@00002" is both an id of its own and the marked form of "桥" in
  // project 00002.
  const step = fc.record({
    projectId: fc.constantFrom("00001", "00002", "100003"),
    id: fc.constantFrom("桥", "桥:3", "a@b", "桥@00002", "桥@00002@00001"),
    title: fc.option(fc.string({ minLength: 1 })),
  });
  try {
    fc.assert(
      fc.property(fc.array(step, { maxLength: 20 }), (steps) => {
        db.exec("DELETE FROM tessary_world_slice");
        const expected = new Map<string, string>();
        for (const { projectId, id, title } of steps) {
          // Asked anew at each step, since the answer depends on the rows present. After 00001
          // stores "桥", 00002 gets "桥@00002", and keeps it even once the first row is gone.
          const stored = storedId(db, "tessary_world_slice", projectId, id);
          if (title === null) remove.run(stored);
          else write.run(stored, projectId, title);
          if (title === null) expected.delete(`${projectId} ${id}`);
          else expected.set(`${projectId} ${id}`, title);
        }
        expect(new Map(read.all() as [string, string][])).toEqual(expected);
      }),
    );
  } finally {
    // Closed first, because Windows does not delete a file that is still open.
    database.closeDb();
    rmSync(home, { recursive: true });
  }
});

/*
 * Trashes two folders from the same path in turn and checks content, names and origin note in the
 * private home's trash.
 */
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { usePrivateHome } from "../../../../tests/support/private-desktop";
import { moveToTrash } from "./trash";

test.runIf(process.platform === "linux")(
  "trashed folders keep their content and know where they came from",
  async () => {
    const home = await usePrivateHome();
    const folder = join(home, "长夜 1");
    // The first round moves the folder away, so `mkdir` succeeds again; the second finds its name
    // taken and gets `.2`.
    for (const text of ["一", "二"]) {
      await mkdir(folder);
      await writeFile(join(folder, "a.md"), text);
      await moveToTrash(folder);
    }
    const trash = join(home, "Trash");
    expect(await readFile(join(trash, "files/长夜 1/a.md"), "utf8")).toBe("一");
    expect(await readFile(join(trash, "files/长夜 1.2/a.md"), "utf8")).toBe("二");
    const note = await readFile(join(trash, "info/长夜 1.2.trashinfo"), "utf8");
    expect(note).toMatch(
      /^\[Trash Info\]\nPath=.+\/%E9%95%BF%E5%A4%9C%201\nDeletionDate=\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\n$/,
    );
    // The folder is gone by now, so `stat` fails before any name is reserved.
    await expect(moveToTrash(folder)).rejects.toThrow("ENOENT");
  },
);

/*
 * Checks on real folders and links which paths count as inside the projects root, how the set of
 * allowed paths grows, shrinks and moves, and how a local-file address becomes a path that this
 * set must accept. The folders are made once for all tests and only read afterwards, while the
 * allowed paths are made anew for each.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { localFileAddress } from "@tessary/shared-contracts";
import { afterAll, beforeEach, describe, expect, it } from "vitest";
import { type AllowedPaths, createAllowedPaths } from "./allowed-paths";
import { assertWithinProject, isSafePath, realResolve } from "./containment";
import { resolveBrimelFilePath } from "./local-file-path";

/**
 * The temporary folder may itself lie behind a link, as on macOS. Without its real path, the
 * expected paths would differ from the resolved ones.
 */
const home = realpathSync(mkdtempSync(join(tmpdir(), "path-safety-")));
const root = join(home, "Documents", "Tessary");
const outside = join(home, "private");
let allowed: AllowedPaths;

mkdirSync(join(root, "长夜"), { recursive: true });
mkdirSync(outside);
writeFileSync(join(outside, "diary.md"), "");
symlinkSync(outside, join(root, "way-out"));
// The link exists but its target does not, so writing to "note.md" would create a file outside the
// root.
symlinkSync(join(outside, "not-yet.md"), join(root, "note.md"));
symlinkSync(join(root, "circle"), join(root, "circle"));
afterAll(() => rmSync(home, { recursive: true }));
// The tests allow, revoke and move paths, which must not reach the next test.
beforeEach(() => {
  allowed = createAllowedPaths(home);
});

describe("containment", () => {
  // Some paths are templates because `join` would resolve their ".." beforehand. Three steps up
  // from "长夜" lead to `home`, and from there to a diary that does exist.
  it.each([
    ["the folder itself", root, true],
    ["a file that does not exist yet", join(root, "长夜", "chapters", "001.md"), true],
    ["a neighbour whose name begins the same", `${root}-old/a.md`, false],
    ["a path that climbs out", `${root}/长夜/../../../private/diary.md`, false],
    ["a link that leads out", join(root, "way-out", "diary.md"), false],
    ["a new file behind a link that leads out", join(root, "way-out", "new", "a.md"), false],
    ["a link to a file that does not exist yet", join(root, "note.md"), false],
    ["a link to itself", join(root, "circle"), true],
  ])("%s", (_case, target, isInside) => {
    expect(isSafePath(root, target)).toBe(isInside);
  });

  it("names the path that left the project", () => {
    expect(() => assertWithinProject(root, `${root}/../a.md`)).toThrow(
      `Path escapes project directory: ${join(home, "Documents", "a.md")}`,
    );
    // "new.md" does not exist, yet the link in its parent folder is followed.
    expect(realResolve(join(root, "way-out", "new.md"))).toBe(join(outside, "new.md"));
  });
});

describe("allowed paths", () => {
  it("grows by what the author opens and never loses the projects root", () => {
    const diary = join(outside, "diary.md");
    expect(() => allowed.assertSafePath(diary)).toThrow(`Path outside allowed scope: ${diary}`);
    // The path comes back in its resolved form, without the "/." at its end.
    expect(allowed.allowPath(`${outside}/.`)).toBe(outside);
    allowed.assertSafePath(diary);
    allowed.revokePath(outside);
    // This has no effect: the last line of the test still finds a folder in the root allowed.
    allowed.revokePath(root);
    expect(() => allowed.assertSafePath(diary)).toThrow("Path outside allowed scope");
    allowed.assertSafePath(join(root, "长夜"));
  });

  it("moves the projects root into the system's documents folder", () => {
    allowed.initProjectsRoot(join(home, "文档"));
    const moved = join(home, "文档", "Tessary");

    expect(() => allowed.assertSafePath(root)).toThrow("Path outside allowed scope");
    // An empty choice means the projects root itself. The next line shows that a folder inside it
    // need not exist yet.
    expect(allowed.resolveCreateParent("")).toEqual({ ok: true, dir: moved });
    expect(allowed.resolveCreateParent(join(moved, "系列"))).toEqual({ ok: true, dir: join(moved, "系列") });
    expect(allowed.resolveCreateParent(root)).toEqual({
      ok: false,
      reason: `Chosen location is outside the projects root — pick a folder inside: ${moved}`,
    });
  });
});

describe("local-file addresses", () => {
  // Each name holds characters with a meaning of their own in an address. The "%20" in the last
  // one is part of the name and must not come back as a space.
  it.each(["夜#1.png", "50%.png", "谁？是 谁?.png", 'a"b\\c%20d.png'])("lead back to %s", (name) => {
    const picture = join(root, name);
    // The query is no part of the address's pathname, so "?v=3" does not end up in the file name.
    expect(resolveBrimelFilePath(`${localFileAddress(picture)}?v=3`, allowed)).toBe(picture);
  });

  it("carry Windows paths with their drive letter", () => {
    expect(localFileAddress("C:\\书\\封面 1.png")).toBe("brimel-file:///C:/书/封面%201.png");
    allowed.allowPath("C:/书");
    // The pathname begins with "/C:/", and its first slash has to go. `resolve` on the expected
    // side lets the test hold also where "C:/" is not an absolute path.
    expect(resolveBrimelFilePath("brimel-file:///C:/书/封面%201.png", allowed)).toBe(resolve("C:/书/封面 1.png"));
  });

  it("show nothing outside the allowed paths", () => {
    expect(() => resolveBrimelFilePath(localFileAddress(join(outside, "diary.md")), allowed)).toThrow(
      "Path outside allowed scope",
    );
  });
});

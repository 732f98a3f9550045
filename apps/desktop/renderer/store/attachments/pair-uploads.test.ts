/*
 * Checks how copies in the inbox find their way back to the picked files, and which inbox files
 * are offered. The pairing cases run the refusal texts through `classifyImportRejections` first,
 * as the upload does, and print pairs and failures as short lines.
 */
import { expect, test } from "vitest";
import { flattenInboxMaterials } from "./inbox-files";
import { classifyImportRejections, pairUploads } from "./pair-uploads";

test.each<{
  what: string;
  files: string[];
  imported: string[];
  /**
   * As the main process words them: a bare name for a wrong format, otherwise the name with its
   * reason in brackets.
   */
  rejected?: string[];
  pairs: string[];
  /**
   * "undefined" stands for an upload that was neither imported nor named as refused.
   */
  failed: string[];
}>([
  {
    what: "a copy that was given a number finds its upload past a refused one",
    files: ["片头.exe", "大纲.md", "旧稿.pdf"],
    imported: ["inbox/大纲-2.md"],
    rejected: ["片头.exe", "旧稿.pdf (超过 50MB 上限)"],
    pairs: ["大纲.md → inbox/大纲-2.md"],
    failed: ["片头.exe rejected-format", "旧稿.pdf rejected-size"],
  },
  {
    what: "a file's own name comes before a number that happens to fit",
    files: ["a.md", "a-1.md", "b.txt"],
    imported: ["inbox/a-1.md", "inbox/renamed.txt"],
    pairs: ["a-1.md → inbox/a-1.md", "a.md → inbox/renamed.txt"],
    failed: ["b.txt undefined"],
  },
  {
    what: "of two files with one name, one is refused",
    files: ["a.pdf", "a.pdf"],
    imported: ["inbox/a.pdf"],
    rejected: ["a.pdf (超过单批 100 个上限)"],
    pairs: ["a.pdf → inbox/a.pdf"],
    failed: ["a.pdf rejected-batch"],
  },
])("$what", ({ files, imported, rejected = [], pairs, failed }) => {
  // The index serves as id, because labels may repeat, as in the case with "a.pdf" twice.
  const uploads = files.map((label, index) => ({ id: String(index), label }));
  const paired = pairUploads(uploads, imported, classifyImportRejections(rejected));
  expect(paired.pairs.map(({ path, upload }) => `${upload?.label} → ${path}`)).toEqual(pairs);
  expect(paired.failed.map(({ upload, errorKind }) => `${upload.label} ${errorKind}`)).toEqual(failed);
});

test("a document stands for the Markdown that was made from it", () => {
  const file = (path: string) => ({ name: path.slice(path.lastIndexOf("/") + 1), path, isDir: false });
  // "/Report.MD" gives way to "/report.pdf" whatever the case of the letters. "/a.markdown" stays
  // beside "/a.pdf", since only ".md" counts as derived, and "/cover.png" is no document.
  const names = ["/report.pdf", "/Report.MD", "/notes.md", "/a.markdown", "/a.pdf", "/cover.png"];
  // Same stem, other folder: the whole path is compared, so the PDF at the top does not hide this
  // one.
  const folder = { name: "研究", path: "/研究", isDir: true, children: [file("/研究/report.md")] };
  expect(flattenInboxMaterials([folder, ...names.map(file)]).map(({ rel }) => rel)).toEqual([
    ...["inbox/研究/report.md", "inbox/report.pdf", "inbox/notes.md", "inbox/a.markdown", "inbox/a.pdf"],
  ]);
});

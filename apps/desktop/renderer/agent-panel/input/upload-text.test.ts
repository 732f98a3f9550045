/*
 * Checks with the real Chinese texts which of its sources uploadText prefers when a document has
 * failed.
 */
import { expect, it } from "vitest";
import { type Lookup, translate } from "../../locales/translate";
import { uploadText } from "./upload-text";

const t: Lookup = (key, values) => translate("zh-CN", key, values);

it("tells why a document was refused, and what helps", () => {
  const note =
    "派生文件 inbox/设定.md 已存在，且无法确认它是本附件的解析产物（描述缓存无该原件的派生记录，或该文件内容已被手动修改）。为防止覆盖已有文件已拒绝写入——请先在文件树中删除或重命名该 .md 后重试。";
  const refused = { state: "error", label: "设定.docx" } as const;
  expect(uploadText({ ...refused, note }, t)).toBe(
    "“inbox/设定.md”已存在，可能有你改过的内容，没有覆盖。请先把它改名或删除，再添加这份附件。",
  );
  // A kind with a row of its own wins, and the note is not looked at.
  expect(uploadText({ ...refused, note, errorKind: "scanned" }, t)).toContain("扫描件");
});

/*
 * Times the Markdown, plain text and Word exports of one manuscript that is built once in memory
 * and handed whole to each builder. A bare join of the bodies serves as baseline, so a result can
 * be read against the cost of merely touching that much text.
 */
import { prettyPatchData } from "../apps/desktop/renderer/agent-panel/patch-review/outline-diff";
import { buildDocxPackage } from "../apps/desktop/renderer/shell/export/docx-package";
import { buildMarkdownManuscript } from "../apps/desktop/renderer/shell/export/markdown-manuscript";
import { buildPlainTextManuscript } from "../apps/desktop/renderer/shell/export/plain-manuscript";
import { sampleDocument } from "../tests/support/sample-project";
import { measure } from "./measure";

/**
 * Holds 47 characters with its two line breaks: 37 of them make 1,739 a chapter, and 3,000
 * chapters about 5.2 million. The emphasis and the escaped asterisk give the builders markup to
 * deal with.
 */
const paragraph = "　　雨停了，沈砚听见了**钟声**，一下又一下 \\* “不紧不慢”，像有人在替谁数着年岁。\n\n";
const chapters = Array.from({ length: 3_000 }, (_, at) => {
  return { title: `潮信${at}`, body: `# 潮信${at}\n\n${paragraph.repeat(37)}` };
});
const baseline = () => chapters.map(({ body }) => body).join("\n\n").length;

// All of it runs beside the page.
await measure("manuscript of 5 million characters as Markdown", () => buildMarkdownManuscript(chapters), { baseline });
await measure("as plain text", () => buildPlainTextManuscript(chapters), { limitMs: 3_000, baseline });
await measure("as a Word file", () => buildDocxPackage(chapters), { limitMs: 5_000, baseline });

const graph = sampleDocument({ chapters: 3_000 }).scene_graph;
await measure("scene graph of 3,000 chapters as the author reads it", () => prettyPatchData(graph), {
  baseline: () => JSON.stringify(graph),
});

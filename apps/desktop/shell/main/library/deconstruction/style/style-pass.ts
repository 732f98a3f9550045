/*
 * Writes one style card for a whole book. The statistics, tone lines and sampled passages of the
 * book go into a question to the model; the sections that come back are joined with three that the
 * code fills in itself, checked against the shared schema, and stored as a readable report and a
 * structured product. Every failure is thrown as something made by `unit`, inside the callback of
 * `resultOf`, and the counts in `stats` grow along the way. The excerpt goes into the card but not
 * into the question.
 */
import { deconStylePayloadSchema, recordOf } from "@tessary/shared-contracts";
import { earlierResults } from "../findings/earlier-results";
import { askTwice } from "../pass-frame/ask-twice";
import { enterPass, openBook, type PassForm } from "../pass-frame/open-pass";
import type { PassDeps, PassRunner } from "../pass-frame/pass-deps";
import { resultOf } from "../pass-frame/pass-result";
import { hashDeconProductOutput, openProductUnit } from "../pass-frame/run-unit";
import { selectDeconStyleExcerpt } from "./excerpt";
import {
  buildDeconStyleUserPrompt,
  DECON_P4_STYLE_SYSTEM_PROMPT,
  REJECTED_STYLE,
  renderDeconStyleStats,
} from "./style-prompt";
import { parseDeconStyleSectionsResponse, renderDeconStyleReportMd } from "./style-report";
import { collectDeconStyleSamples } from "./style-samples";

const DECON_P4_STYLE_MAX_TOKENS = 10_240;

const FORM: PassForm = {
  pass: "p4:style",
  isOneUnit: true,
  announcesUnits: true,
  missing: "——风格维无分析基面",
  unreadable: "无法锚定风格基面",
  blank: "不可分析",
  cutOff: { status: "failed", addition: "——已挂起（不落半程产物）" },
};

const newStats = () => ({
  /** Written by the model and kept. */
  llmSections: 0,
  droppedSections: 0,
  excerptChars: 0,
  samples: 0,
});

/** Describes how the book is written, for authors who want to write in the same voice. */
export const runDeconP4Style: PassRunner = (jobId, deps) => {
  // `resultOf` gets this object before the work starts, so the counts have to be written into it;
  // a new object assigned later would not reach it.
  const stats = newStats();
  return resultOf(stats, async () => {
    const pass = enterPass(jobId, deps, FORM);
    const unit = await openProductUnit(pass, "all");
    if (!unit) return;
    const book = await openBook(pass);
    const { derived, blocks, material } = book;
    const { chapters, materialId, name: bookTitle } = material;

    const earlier = earlierResults(pass);
    const counted = earlier.statistics();
    if (!counted) throw unit.fail("p3b 统计族产物缺失（或形状坏）——风格维的机械统计原料依赖 p3b 先行");
    const statistics = renderDeconStyleStats(counted.styleStats);
    const labels = await earlier.labels();
    // Missing arcs are no failure, unlike missing statistics: with an empty list the samples come
    // from the whole book, taken as one arc.
    const samples = collectDeconStyleSamples(book, earlier.arcs() ?? [], labels);

    // Required only after the statistics have been found, so a book without them fails for that
    // reason first.
    unit.requireModel();
    unit.begin();
    stats.samples = samples.length;
    const excerpt = selectDeconStyleExcerpt(derived, blocks, chapters, labels);
    // Stands before the question, so that a book without a usable excerpt fails without asking for
    // a style analysis.
    if (!excerpt) throw unit.fail("节选选段失败（材料无可用原文段）——风格卡无 few-shot 范本，不产空壳卡");
    stats.excerptChars = excerpt.text.length;
    const answer = await askTwice(unit, {
      slot: "writer-draft",
      system: DECON_P4_STYLE_SYSTEM_PROMPT,
      user: buildDeconStyleUserPrompt({ statistics, tone: toneLines(deps, jobId), samples }),
      maxTokens: DECON_P4_STYLE_MAX_TOKENS,
      label: "风格分析",
      repeats: ["rejected", "empty"],
      parse: parseDeconStyleSectionsResponse,
      correction: REJECTED_STYLE,
      rejected: "风格分析输出不可解析为可用节 JSON——整体拒收（不硬给风格卡）",
      warning: "decon p4 style: reply cannot be used - asking once more",
    });
    if (!answer.ok) throw unit.endOn(answer);
    const written = answer.reply;
    Object.assign(stats, { llmSections: Object.keys(written.sections).length, droppedSections: written.dropped });

    // The three sections of the code come after the spread and would win over equal keys. `data`
    // is undefined when the check fails, which the next step turns into a failure.
    const payload = deconStylePayloadSchema.safeParse({
      sections: {
        ...written.sections,
        stats: statistics,
        excerpt: `\`\`\`text\n${excerpt.text}\n\`\`\``,
        appendix: `来源：《${bookTitle}》（材料 ${materialId}）。本报告为本地拆书私用的节选级引用，不复制全文。`,
      },
      excerptAnchors: [excerpt.anchor],
      bookTitle,
      materialId,
    }).data;
    if (!payload) throw unit.failAnew("风格 payload 未过契约校验（内部错误——装配与契约漂移，请报告）");

    // Taken once, so that the report and the product carry the same time.
    const updatedAt = deps.now().toISOString();
    // The product is written only if the report was taken. The callback gives undefined when
    // either is refused, and otherwise a hash of the payload, not of the Markdown.
    const isStored = unit.store("product:p4:style:all", () => {
      const isTaken =
        deps.records.upsertDeconReport({
          jobId,
          kind: "style_report",
          unit: "all",
          contentMd: renderDeconStyleReportMd(bookTitle, payload),
          anchors: payload.excerptAnchors,
          dimension: "style",
          updatedAt,
        }) && deps.records.upsertDeconProduct({ jobId, pass: "p4:style", unit: "all", payload, updatedAt });
      return isTaken ? hashDeconProductOutput(payload) : undefined;
    });
    if (!isStored) throw unit.failAnew("风格产物落库被写侧门拒收（内部错误——payload/report 与契约漂移，请报告）");

    const { droppedSections } = stats;
    // Lost sections do not fail the pass. Of ten sections in a reply with two unusable, eight are
    // stored and this warns of two.
    if (droppedSections > 0) {
      const warning = "decon p4 style: dropped malformed sections (counted, not silent)";
      deps.log.warn({ jobId, droppedSections }, warning);
    }
  });
};

const toneLines = ({ records }: PassDeps, jobId: string): string[] =>
  records.listDeconCanonEntries(jobId, "tone").map(({ name, payload }) => {
    // The payload has no fixed shape here. An entry whose baseline is no string still gives its
    // name, as in "- 冷峻：".
    const baseline = recordOf(payload)?.baseline;
    return `- ${name}：${typeof baseline === "string" ? baseline : ""}`.trimEnd();
  });

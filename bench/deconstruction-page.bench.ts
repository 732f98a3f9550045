/*
 * Times the work the deconstruction page does on a big job: summing up its pass states and
 * grouping its findings. It needs no desk, since the functions take plain data that is built here
 * once and reused in all rounds. The states go through withUnitsToCome first, and both the summary
 * and the time left are worked out from what it returns.
 */
import { findingsByDimension } from "../apps/desktop/renderer/deconstruction/findings/findings";
import { withUnitsToCome } from "../apps/desktop/renderer/deconstruction/job-panel/running-pass";
import { deconPassEtaMs, summarizeDeconPassStates } from "../apps/desktop/renderer/deconstruction/pass-progress";
import { measure } from "./measure";

const CHAPTERS = 3000;
const numbers = (count: number) => Array.from({ length: count }, (_, index) => index);
const chapterLabels = Object.fromEntries(numbers(CHAPTERS).map((index) => [index, `第${index + 1}章`]));

const passes = ["p1b", "p3a", "p4:huoke", "p4:qidaigan", "p4:qingxu", "p4:zaogeng", "p4:xinxicha", "p4:wenbi"];
/**
 * Eight passes over 3,000 chapters make the 24,000 states. The p4 passes name a unit "ch:5", the
 * other two just "5". The times lie 15 seconds apart, so chapter 4 is done one minute after
 * chapter 0, which gives the estimate a steady pace.
 */
const passStates = passes.flatMap((pass) =>
  numbers(CHAPTERS).map((chapter) => ({
    pass,
    unit: pass.startsWith("p4:") ? `ch:${chapter}` : String(chapter),
    status: "done" as const,
    updatedAt: new Date(chapter * 15_000).toISOString(),
  })),
);
/**
 * Looks at each state once, the least that any summary must do.
 */
const touchStates = () => passStates.filter(({ status }) => status === "done").length;
await measure(
  "sum up the passes of a job with 24,000 states",
  () => {
    const states = withUnitsToCome(passStates, "p4:wenbi", chapterLabels);
    summarizeDeconPassStates(states);
    deconPassEtaMs(states, "p4:wenbi");
  },
  { limitMs: 50, baseline: touchStates },
);

const finding = {
  insight: "把坏消息放在温情场面的最后一句",
  elaboration: "转折只用一句话，随后立刻切到下一章。",
  evidence: [{ paraRange: { start: 3, end: 5 }, quote: "灯油还够烧三夜。".repeat(10) }],
  craftHint: { category: "fubi" },
};
/**
 * Leaves out p1b and p3a, which have no findings. Six passes with 1,000 chapters and two findings
 * each make 12,000.
 */
const products = passes.slice(2).flatMap((pass) =>
  numbers(CHAPTERS / 3).map((chapter) => ({
    pass,
    unit: `ch:${chapter}`,
    payload: { findings: [finding, finding], synthesis: "" },
  })),
);
await measure("check and group 12,000 findings", () => findingsByDimension(products), {
  limitMs: 50,
  baseline: () => products.flatMap(({ payload }) => payload.findings).length,
});

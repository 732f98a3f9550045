import {
  decodeFileToUtf8,
  getLintEngine,
  type LintProjection,
  projectLintReportForL2,
  readRegularFileSync,
  setRulesetsRoot,
} from "@tessary/desktop-agent";
import { encodeReply } from "@tessary/desktop-host";
import {
  batchesOf,
  errorMessage,
  type LintChapterFile,
  type LintChapterReport,
  type LintFixPatch,
  type LintFullReport,
  type LintFullStats,
  type LintRuleText,
  type LintSkippedChapter,
  lintFullReportSchema,
} from "@tessary/shared-contracts";
import type { TextJob } from "../../ground/text-thread/text-job";
import { countFindings, textOfChapters } from "./full-report";

// Hundreds of rules over millions of characters, and reports of tens of megabytes: none of it is for the main process.

export interface ChaptersToLint {
  rulesetsRoot: string;
  files: readonly LintChapterFile[];
}

/** Ready for where it goes. The main process only hands it on. */
export interface LintedChapters {
  /** As the chapters stand in the report's file; empty when none could be scanned. */
  forFile: Uint8Array;
  /** Two lists. */
  forPage: { reports: Uint8Array[]; fixPatches: Uint8Array[] };
  stats: LintFullStats;
  fixPatches: number;
  /** Those that have found something. */
  rules: Record<string, LintRuleText>;
  leftOut: { chapterId: string; reason: LintSkippedChapter["reason"]; err: string }[];
}

export const lintChaptersJob: TextJob<ChaptersToLint, LintedChapters> = {
  name: "lint chapters",
  async *answers({ rulesetsRoot, files }) {
    const engine = await loadEngine(rulesetsRoot);
    const reports: LintChapterReport[] = [];
    const fixPatches: LintFixPatch[] = [];
    const leftOut: LintedChapters["leftOut"] = [];
    for (const { chapterId, filePath } of files) {
      let reason: LintSkippedChapter["reason"] = "unreadable";
      try {
        const chapter = { chapterId, filePath, text: decodeFileToUtf8(readRegularFileSync(filePath)) };
        reason = "scan-failed";
        const report = engine.scanText(chapter.text, chapter);
        fixPatches.push(...engine.projectAutoFixes(chapter).patches);
        reports.push(report);
      } catch (error) {
        leftOut.push({ chapterId, reason, err: errorMessage(error) });
      }
    }
    const findings = reports.flatMap(({ issues, densityIssues }) => [...issues, ...densityIssues]);
    yield {
      forFile: new TextEncoder().encode(textOfChapters(reports)),
      forPage: { reports: encodeReply(reports), fixPatches: encodeReply(fixPatches) },
      stats: countFindings(reports),
      fixPatches: fixPatches.length,
      rules: engine.textsOfRules(new Set([...findings, ...fixPatches].map(({ ruleId }) => ruleId))),
      leftOut,
    };
  },
};

export interface ChapterText {
  rulesetsRoot: string;
  chapterId: string;
  filePath: string;
  text: string;
}

export interface MendedChapter {
  text: string;
  /** How many faults were removed. */
  changes: number;
  /** What is left to say of the mended text, or why that is not known. */
  rescan: { report: LintChapterReport } | { error: string };
}

/** Answers nothing for a text without a fault that can be removed. */
export const mendChapterJob: TextJob<ChapterText, MendedChapter | undefined> = {
  name: "mend chapter",
  async *answers({ rulesetsRoot, ...chapter }) {
    const engine = await loadEngine(rulesetsRoot);
    const { changed, fixedText: text, patches } = engine.projectAutoFixes(chapter);
    if (!changed) {
      yield undefined;
      return;
    }
    let rescan: MendedChapter["rescan"];
    try {
      rescan = { report: engine.scanText(text, chapter) };
    } catch (error) {
      rescan = { error: errorMessage(error) };
    }
    yield { text, changes: patches.length, rescan };
  },
};

async function loadEngine(rulesetsRoot: string) {
  setRulesetsRoot(rulesetsRoot);
  const engine = await getLintEngine();
  if (!engine) throw new Error("lint rulesets load failed");
  return engine;
}

/** So many chapters are taken over in a moment. */
const CHAPTERS_AT_ONCE = 50;

/** Answers the report's time and then its chapters; nothing when the file holds something else. */
export const readReportJob: TextJob<string, string | LintChapterReport[]> = {
  name: "read lint report",
  *answers(file) {
    const report = readReport(file);
    if (!report) return;
    yield report.generatedAt;
    yield* batchesOf(report.chapters, CHAPTERS_AT_ONCE);
  },
};

/** What a model is to judge of the whole manuscript. Answers nothing when the file holds no report. */
export const projectReportJob: TextJob<string, LintProjection | undefined> = {
  name: "project lint report",
  *answers(file) {
    const report = readReport(file);
    yield report &&
      projectLintReportForL2({
        issues: report.chapters.flatMap(({ issues }) => issues),
        densityIssues: report.chapters.flatMap(({ densityIssues }) => densityIssues),
      });
  },
};

/** Throws when there is no such file, or none with JSON. */
function readReport(file: string): LintFullReport | undefined {
  return lintFullReportSchema.safeParse(JSON.parse(readRegularFileSync(file).toString())).data;
}

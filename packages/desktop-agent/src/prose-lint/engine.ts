/*
 * Turns one loaded rule set into an engine whose methods share the rules by closure and keep no
 * text between calls. Scanning masks the text, prepares one context, runs the regex, handler and
 * density rules over it, and reshapes the hits into a report with a summary. Filtering narrows
 * such a report without scanning again. The fix projection is a separate path: it applies the
 * regex rules marked auto and reports where their output lies in the changed text.
 */
import type {
  LintChapterReport,
  LintFixPatch,
  LintIssue,
  LintRuleText,
  LintSummary,
  LintUpstream,
} from "@tessary/shared-contracts";
import { applyAutoFixWithChanges } from "./auto-fix/apply-rules";
import { expandReplacementTemplate } from "./auto-fix/expand-template";
import { scanHandlerRules } from "./detectors/scan-handler-rules";
import type { LoadedRuleSet, RegistrySummary } from "./rules/load-rulesets";
import type { NormalizedRule } from "./rules/rule-record";
import { scanDensity } from "./scan/density-rules";
import { computeMaskedRanges } from "./scan/masks";
import { buildLineStarts, locateEndPosition, locatePosition } from "./scan/positions";
import { type ScanHit, scanWithContext } from "./scan/regex-rules";
import { countableVisibleChars, prepareScanContext } from "./scan/scan-context";
import { LINT_UPSTREAM } from "./upstream";

/** Scans prose by one loaded set of rules. It keeps nothing of a text, so everybody shares one. */
export interface LintEngine {
  upstream: LintUpstream;
  registry: Pick<RegistrySummary, "totalRules" | "activeRules" | "disabledRules">;
  scanText(text: string, options: { chapterId: string; sceneId?: string }): LintChapterReport;
  /** "agent" leaves only what the reviewing models of the chapter chain are to see. */
  filterByReview(report: LintChapterReport, review: "all" | "agent"): LintChapterReport;
  /** What the rules say to the author, by id. */
  textsOfRules(ids: Iterable<string>): Record<string, LintRuleText>;
  /** The text as the mechanical rules would leave it. Writes nothing. */
  projectAutoFixes(input: { text: string; chapterId: string; filePath: string }): AutoFixProjection;
}

export interface AutoFixProjection {
  /**
   * Spans are located in fixedText, not in the text that was passed in.
   */
  patches: LintFixPatch[];
  fixedText: string;
  changed: boolean;
}

export function createEngine(loaded: LoadedRuleSet): LintEngine {
  const { regexRules, handlerRules, densityRules, summary } = loaded;
  // Holds active rules only, so the id of a rule that is turned off finds nothing here.
  const ruleById: ReadonlyMap<string, NormalizedRule> = new Map(loaded.rules.map((rule) => [rule.id, rule]));
  // Fixability is read after the configuration has been applied, so an override can move a rule
  // into or out of this list.
  const autoRules = regexRules.filter(({ fixability }) => fixability === "auto");

  return {
    upstream: LINT_UPSTREAM,
    registry: {
      totalRules: summary.totalRules,
      activeRules: summary.activeRules,
      disabledRules: summary.disabledRules,
    },

    scanText(text, { chapterId, sceneId }) {
      // One context serves all three scans, so they work from the same masks and layers.
      const context = prepareScanContext(text, { maskedRanges: computeMaskedRanges(text) });
      // Regex hits come before handler hits, and nothing here sorts the two groups by position.
      const hits = [...scanWithContext(context, regexRules), ...scanHandlerRules(context, handlerRules)];
      // Density findings stay in a list of their own and are not counted in the summary.
      const density = scanDensity(context, densityRules);
      const issues = hits.map((hit) => toLintIssue(hit, chapterId, sceneId));
      return {
        chapterId,
        issues,
        densityIssues: density.map(({ rule, ...finding }) => ({ ruleId: rule.id, chapterId, ...finding })),
        summary: summarize(issues, countableVisibleChars(context, context.layers.all)),
        upstream: LINT_UPSTREAM,
      };
    },

    filterByReview(report, review) {
      if (review === "all") return report;
      // An issue carries its own review value, while a density finding has only a rule id and must
      // be looked up; one whose rule is unknown is dropped. The summary is counted again from what
      // remains: of three issues with one for the agent, total becomes 1, while visibleChars is
      // carried over.
      const issues = report.issues.filter((issue) => issue.review === "agent");
      return {
        ...report,
        issues,
        densityIssues: report.densityIssues.filter(({ ruleId }) => ruleById.get(ruleId)?.review === "agent"),
        summary: summarize(issues, report.summary.visibleChars),
      };
    },

    textsOfRules(ids) {
      const texts: Record<string, LintRuleText> = {};
      for (const id of ids) {
        const rule = ruleById.get(id);
        // Unknown ids are left out of the result instead of failing the call.
        if (!rule) continue;
        const { title, action } = rule;
        texts[id] = action.type === "suggest" ? { title, message: action.message } : { title };
      }
      return texts;
    },

    projectAutoFixes({ text, chapterId, filePath }) {
      const { fixed, changes } = applyAutoFixWithChanges(text, autoRules, computeMaskedRanges(text));
      const lines = buildLineStarts(fixed);
      const patches = changes.map(({ from, to, rule }) => {
        // The end is found from the start and the length, so a change from 10 to 13 asks for the
        // position 3 characters after offset 10. A deletion has length 0.
        const end = locateEndPosition(lines, from, to - from);
        const span = { ...locatePosition(lines, from), endLine: end.line, endColumn: end.column };
        // These are the rule's templates as written; only toLintIssue expands them against a
        // match.
        return { chapterId, filePath, ruleId: rule.id, span, replacements: replacementsOf(rule) ?? [] };
      });
      return { patches, fixedText: fixed, changed: changes.length > 0 };
    },
  };
}

export function toLintIssue(hit: ScanHit, chapterId: string, sceneId?: string): LintIssue {
  // Taking found out here keeps the match object from being spread into the issue with the place
  // fields.
  const { rule, detail, found, ...place } = hit;
  // A hit without a match, or a rule that does not replace, yields undefined, and the issue then
  // has no fix. The match's own input is passed along with it for the expansion.
  const replacements =
    found && replacementsOf(rule)?.map((template) => expandReplacementTemplate(template, found, found.input));
  return {
    ruleId: rule.id,
    namespace: rule.namespace,
    title: rule.title,
    level: rule.level,
    review: rule.review,
    fixability: rule.fixability,
    chapterId,
    ...(sceneId ? { sceneId } : {}),
    ...place,
    ...(detail ? { detail } : {}),
    ...(replacements ? { fix: { replacements } } : {}),
  };
}

/** The templates of what the rule would write instead, if it says. */
function replacementsOf({ action }: NormalizedRule): string[] | undefined {
  return action.type === "replace" ? action.replacements : undefined;
}

export function summarize(issues: readonly LintIssue[], visibleChars: number): LintSummary {
  // The counter keys are the level names themselves, which lets the loop index by level. Two high
  // issues and one low give total 3, high 2, medium 0, low 1.
  const summary = { total: issues.length, high: 0, medium: 0, low: 0, visibleChars };
  for (const { level } of issues) summary[level]++;
  return summary;
}

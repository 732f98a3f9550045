/*
 * Turns one parsed JSON value into a typed rule record, or throws at the first fault with the path
 * of the field. `validateRuleRecord` decides between handler and detector rules, reads the fields
 * both share, then passes the nested objects to their own readers, which extend the path as they
 * descend. Results are built from named fields, so unknown keys fall away, except in `source`,
 * where they are refused. Nothing is shared between calls but the caller's diagnostics array,
 * which receives the warnings for skipped rules.
 */
import { isRecord } from "@tessary/shared-contracts";
import {
  compactObject,
  isPositiveInteger,
  readChoice,
  readOptionalBoolean,
  readOptionalChoice,
  readOptionalFixability,
  readOptionalReview,
  readOptionalString,
  readPositiveInteger,
  readPositiveNumber,
  readReplacementArray,
  readRequiredPositiveInteger,
  readRequiredString,
  readRequiredStringArray,
  readRuleLevel,
  refuse,
} from "./rule-fields";
import type {
  DensityDetector,
  DensityPattern,
  Detector,
  RuleAction,
  RuleDiagnostic,
  RuleExample,
  RuleHandler,
  RuleRecord,
  RuleScope,
  RuleSource,
  ScopePosition,
} from "./rule-record";

/**
 * Decides both which rules are skipped and which types `readDetector` accepts. A kind added here
 * also needs a branch there, since its last return treats whatever remains as a regex detector.
 */
const DETECTOR_TYPES = ["regex", "semantic", "density"] as const;
/**
 * Has to agree with the fields copied in `readSource`: a key listed only here would pass the check
 * and then be lost without a word.
 */
const SOURCE_KEYS = ["version", "canonicalKey", "importedFrom"];

/**
 * Reads one element of a rule file. A malformed record throws and names the field. A detector of a kind that this
 * version does not know yet comes from a newer ruleset: its rule is left out with a warning.
 */
export function validateRuleRecord(
  value: unknown,
  path: string,
  diagnostics: RuleDiagnostic[],
  rulesetId: string,
): RuleRecord | undefined {
  if (!isRecord(value)) refuse(path, "必须是规则对象。");
  // The presence of the key counts, not its value. A rule with `handler: null` is therefore
  // refused as a bad handler and does not fall back to its detector.
  const isHandlerRule = Object.hasOwn(value, "handler");
  if (!isHandlerRule) {
    // Must come before the other fields are read: a rule with an unknown detector type may have
    // further fields that this code would refuse, and one throw would end the loading of the whole
    // ruleset.
    const unknownType = unknownDetectorType(value.detector);
    if (unknownType !== undefined) {
      diagnostics.push(skippedDetector(value.id, path, unknownType, rulesetId));
      return undefined;
    }
  }
  // Properties are evaluated from top to bottom, so of several faults the one highest in this list
  // is reported. Faults in the detector, handler or action show up only once all of these are
  // sound.
  const fields = {
    id: readRequiredString(value, "id", `${path}.id`),
    namespace: readRequiredString(value, "namespace", `${path}.namespace`),
    ruleset: readOptionalString(value, "ruleset", `${path}.ruleset`),
    title: readRequiredString(value, "title", `${path}.title`),
    level: readRuleLevel(value, "level", `${path}.level`),
    review: readOptionalReview(value, "review", `${path}.review`),
    fixability: readOptionalFixability(value, "fixability", `${path}.fixability`),
    enabled: readOptionalBoolean(value, "enabled", `${path}.enabled`),
    note: readOptionalString(value, "note", `${path}.note`),
    examples: readExamples(value.examples, `${path}.examples`),
    source: readSource(value.source, `${path}.source`),
    scope: readScope(value.scope, `${path}.scope`),
  };
  if (!isHandlerRule) {
    const detector = readDetector(value.detector, `${path}.detector`);
    return compactObject({ ...fields, detector, action: readAction(value.action, `${path}.action`) });
  }
  const handler = readHandler(value.handler, `${path}.handler`);
  const action = readAction(value.action, `${path}.action`);
  // The action has been read in full by now, so an empty `replacements` is reported as such, and
  // only a well-formed replace action gets this message.
  if (action.type !== "suggest") refuse(`${path}.action.type`, "handler 规则只支持 suggest。");
  // A detector that stands beside the handler is neither read nor copied.
  return compactObject({ ...fields, handler, action });
}

/**
 * Returns only a string that is not in the list: "embedding" comes back, while "regex", the number
 * 1 or a missing type give undefined. Those go on to `readDetector`, which accepts or refuses
 * them.
 */
function unknownDetectorType(detector: unknown): string | undefined {
  const type = isRecord(detector) ? detector.type : undefined;
  return typeof type === "string" && !DETECTOR_TYPES.some((known) => known === type) ? type : undefined;
}

/**
 * The id has not been checked at this point, so it is taken over only if it is a string; otherwise
 * `compactObject` removes `ruleId`.
 */
function skippedDetector(id: unknown, path: string, type: string, ruleset: string): RuleDiagnostic {
  return compactObject({
    level: "warning" as const,
    code: "unknown-detector-type",
    message: `${path} 的 detector.type "${type}" 不被当前版本支持，规则已跳过（可能来自更新版本的规则包）。`,
    ruleset,
    ruleId: typeof id === "string" ? id : undefined,
  });
}

export function readDetector(value: unknown, path: string): Detector {
  if (!isRecord(value)) refuse(path, "必须是 detector 对象。");
  const type = readChoice(value.type, `${path}.type`, DETECTOR_TYPES);
  if (type === "density") return readDensityDetector(value, path);
  if (type === "semantic") return { type, prompt: readRequiredString(value, "prompt", `${path}.prompt`) };
  // Only "regex" is left here. Targets and flags are checked as text and not compiled, so a
  // pattern with a syntax error still passes.
  return compactObject({
    type,
    targets: readRequiredStringArray(value, "targets", `${path}.targets`),
    flags: readOptionalString(value, "flags", `${path}.flags`),
  });
}

/**
 * Expects a value already known to be an object. `minHits` is the one threshold a rule must state;
 * the others stay absent if not given, and `evaluateThresholds` then counts them as 0.
 */
export function readDensityDetector(value: Record<string, unknown>, path: string): DensityDetector {
  const { patterns } = value;
  // Without patterns there would be no hits, and a `minHits` of at least 1 could never be reached.
  if (!Array.isArray(patterns) || patterns.length === 0) refuse(`${path}.patterns`, "必须是非空数组。");
  return compactObject({
    type: "density" as const,
    patterns: patterns.map((pattern: unknown, index) => readDensityPattern(pattern, `${path}.patterns[${index}]`)),
    minHits: readRequiredPositiveInteger(value, "minHits", `${path}.minHits`),
    granularity: readOptionalChoice(value.granularity, `${path}.granularity`, ["doc", "paragraph"] as const),
    perKilo: readPositiveNumber(value, "perKilo", `${path}.perKilo`),
    coreMinHits: readPositiveInteger(value, "coreMinHits", `${path}.coreMinHits`),
    minBuckets: readPositiveInteger(value, "minBuckets", `${path}.minBuckets`),
    minChars: readPositiveInteger(value, "minChars", `${path}.minChars`),
  });
}

/**
 * Unlike the targets of a regex detector, this target keeps the blanks around it, so " a " looks
 * for the blanks too.
 */
function readDensityPattern(value: unknown, path: string): DensityPattern {
  if (!isRecord(value)) refuse(path, "必须是对象。");
  return compactObject({
    target: readRequiredString(value, "target", `${path}.target`),
    flags: readOptionalString(value, "flags", `${path}.flags`),
    bucket: readOptionalString(value, "bucket", `${path}.bucket`),
    core: readOptionalBoolean(value, "core", `${path}.core`),
  });
}

/**
 * Checks the form only: whether a detector of that name exists is not looked up here.
 */
export function readHandler(value: unknown, path: string): RuleHandler {
  if (!isRecord(value)) refuse(path, "必须是 handler 对象。");
  if (value.type !== "builtin") {
    refuse(`${path}.type`, "只支持 builtin（v3 起废弃 module 形态，handler 只随包编译分发）。");
  }
  return { type: "builtin", name: readRequiredString(value, "name", `${path}.name`) };
}

/**
 * There is no default, so a rule without an action is refused. Only the fields of the chosen type
 * are kept: a `message` beside `replacements` is dropped.
 */
export function readAction(value: unknown, path: string): RuleAction {
  if (!isRecord(value)) refuse(path, "必须是 action 对象。");
  const type = readChoice(value.type, `${path}.type`, ["replace", "suggest"] as const);
  return type === "replace"
    ? { type, replacements: readReplacementArray(value, "replacements", `${path}.replacements`) }
    : { type, message: readRequiredString(value, "message", `${path}.message`) };
}

/**
 * Undefined means that the rule has no examples; null is refused, and an empty array stays an
 * empty array.
 */
export function readExamples(value: unknown, path: string): RuleExample[] | undefined {
  if (value === undefined) return undefined;
  if (!Array.isArray(value)) refuse(path, "必须是数组。");
  return value.map((example: unknown, index) => readExample(example, `${path}[${index}]`));
}

function readExample(value: unknown, path: string): RuleExample {
  if (!isRecord(value)) refuse(path, "必须是对象。");
  const { hit } = value;
  if (typeof hit !== "boolean") refuse(`${path}.hit`, "必须是 true 或 false（显式声明这是命中例还是对照例）。");
  const fix = readOptionalString(value, "fix", `${path}.fix`);
  // An empty string is a fix as well, so `hit: false` with `fix: ""` is refused too. The fault
  // lies in the two fields together, hence the path of the example and not of `fix`.
  if (!hit && fix !== undefined) refuse(path, "是对照例（hit=false），不能带 fix。");
  return compactObject({
    text: readRequiredString(value, "text", `${path}.text`),
    hit,
    fix,
    reason: readOptionalString(value, "reason", `${path}.reason`),
  });
}

export function readSource(value: unknown, path: string): RuleSource | undefined {
  if (value === undefined) return undefined;
  if (!isRecord(value)) refuse(path, "必须是对象。");
  // Finds the first foreign key in the object's own order; further ones come to light only after
  // it is removed.
  const unknownKey = Object.keys(value).find((key) => !SOURCE_KEYS.includes(key));
  if (unknownKey !== undefined) refuse(`${path}.${unknownKey}`, "不是允许的 source 字段。");
  return compactObject({
    version: readOptionalString(value, "version", `${path}.version`),
    canonicalKey: readOptionalString(value, "canonicalKey", `${path}.canonicalKey`),
    importedFrom: readOptionalString(value, "importedFrom", `${path}.importedFrom`),
  });
}

/**
 * An empty object is valid and gives an empty scope, whose layer is still open.
 */
export function readScope(value: unknown, path: string): RuleScope | undefined {
  if (value === undefined) return undefined;
  if (!isRecord(value)) refuse(path, "必须是 scope 对象。");
  return compactObject({
    layer: readOptionalChoice(value.layer, `${path}.layer`, ["narrative", "quoted", "all"] as const),
    position: readPosition(value.position, `${path}.position`),
  });
}

function readPosition(value: unknown, path: string): ScopePosition | undefined {
  if (value === undefined) return undefined;
  if (!isRecord(value)) refuse(path, "必须是对象。");
  const kind = readChoice(value.kind, `${path}.kind`, ["opening", "ending"] as const);
  // Once a position is given, `chars` is compulsory: undefined fails the test just as 0 or 2.5
  // does.
  return { kind, chars: isPositiveInteger(value.chars) ? value.chars : refuse(`${path}.chars`, "必须是正整数。") };
}

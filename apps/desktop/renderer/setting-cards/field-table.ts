/*
 * Describes the form of each card type as data: an ordered list of groups whose fields pair a path
 * into the card with the control that edits it. Small builders expand compact records into groups,
 * and the groups shared by all types are appended to a type's own. For display the main groups are
 * moved to the front without touching the table. Stored types that are not known have no entry
 * here and are gathered under "other".
 */
import {
  type AssetCardType,
  assetCardTypeSchema,
  CORE_FIELD_SPEC,
  GOLDEN_FINGER_ESSENCE_VOCAB,
  GOLDEN_FINGER_TYPE_VOCAB,
  LOCATION_TYPE_VOCAB,
  LORE_TYPE_VOCAB,
  ORGANIZATION_TYPE_VOCAB,
  PROP_TYPE_VOCAB,
  RULE_TYPE_VOCAB,
  VISUAL_MOTIF_TYPE_VOCAB,
  type VocabularyEntry,
} from "@tessary/shared-contracts";

/**
 * `control` tells the variants apart: bounds exist only on a number and a vocabulary only on a
 * select, so code has to check `control` before it reads them.
 */
type FieldControl =
  | { control: "text" | "textarea" | "string[]" | "boolean" }
  | { control: "number"; min: number; max: number }
  | { control: "select"; vocabulary: readonly VocabularyEntry[] };

/** `path` leads from the card to the value, its segments separated by ".". */
export type CardField = { path: string } & FieldControl;

export interface FieldGroup {
  /**
   * Ends the translation key of the title, as in `settingPage.group.basics`. In groups made by
   * `group` or `alone` it is also the first segment of each path, which is what `isMainGroup`
   * compares.
   */
  key: string;
  fields: readonly CardField[];
}

/**
 * This object and the next two serve many fields. The builders spread them into a new object for
 * each field, so the path of one field never lands on another.
 */
const text: FieldControl = { control: "text" };
/**
 * One text with several lines, stored as a string, not as a list of lines.
 */
const lines: FieldControl = { control: "textarea" };
/**
 * The name matters in the `variants` group of `visual_motif`: the shorthand `list` there makes a
 * field with the path "variants.list". Renaming this constant alone would break that entry.
 */
const list: FieldControl = { control: "string[]" };
/** Any text, with suggestions. */
const select = (vocabulary: readonly VocabularyEntry[]): FieldControl => ({ control: "select", vocabulary });

/**
 * The prefix has to bring its own trailing dot, or be empty for fields in the card itself. A name
 * may hold dots too: "vocabulary.verbs" under "writingCheatSheet." becomes
 * "writingCheatSheet.vocabulary.verbs". Fields keep the order in which the record lists them.
 */
const fieldsAt = (prefix: string, fields: Record<string, FieldControl>): CardField[] =>
  Object.entries(fields).map(([name, control]) => ({ path: prefix + name, ...control }));

/** The fields of one record within the card. */
const group = (key: string, fields: Record<string, FieldControl>): FieldGroup => ({
  key,
  fields: fieldsAt(`${key}.`, fields),
});

/** A field that lies in the card itself and has a group of its own, whose title is its label. */
const alone = (key: string, control: FieldControl): FieldGroup => ({ key, fields: [{ path: key, ...control }] });

/**
 * True for `landmarks`, whose only field has the path "landmarks". `background` also has a single
 * field, but its path is "background.keyPastEvents", so the answer is false.
 */
export const isUntitledGroup = ({ key, fields }: FieldGroup): boolean => fields.length === 1 && fields[0]?.path === key;

/**
 * The labels of these fields come from the common texts, which `fieldI18nKey` finds by the path
 * prefix. A group added here needs its prefix there too, or its labels are looked up under each
 * card type instead.
 */
const COMMON_GROUPS: readonly FieldGroup[] = [
  group("narrative", { storyFunction: text, coreConflict: text }),
  group("writingCheatSheet", {
    firstImpression: text,
    recurringImagery: list,
    "vocabulary.verbs": list,
    "vocabulary.adjectives": list,
    "vocabulary.metaphors": list,
    "vocabulary.forbidden": list,
  }),
  group("secrets", { surface: lines, truth: lines }),
  group("worldAndCanon", { localRules: list, canonAnchors: list }),
];

/**
 * "base" names no record in the card: the paths are bare, such as "summary". `isMainGroup`
 * compares the first path segment with the group key, so a core field "summary" does not move this
 * group to the front. The same four paths stand in `BASE_FIELD_PATHS`, which gives them their
 * shared labels.
 */
const BASE_GROUP: FieldGroup = {
  key: "base",
  fields: fieldsAt("", { summary: lines, tags: list, sourceRefs: list, firstAppearance: text }),
};

/**
 * The shared groups are the same objects in every type, so a change made to one in place would
 * show in all forms.
 */
const withCommonGroups = (own: readonly FieldGroup[]) => [...own, ...COMMON_GROUPS, BASE_GROUP];

/** Every field that the form of a type edits. The rest of a card stands in the form's head and below its groups. */
export const FIELD_SPEC: Record<AssetCardType, readonly FieldGroup[]> = {
  character: withCommonGroups([
    group("personality", {
      coreTraits: list,
      surface: text,
      innerTruth: text,
      strengths: list,
      weaknesses: list,
      emotionElasticity: { control: "number", min: 0, max: 1 },
    }),
    group("desireAndBottomline", { coreDesire: text, coreFear: text, oocAnchors: list }),
    group("basics", {
      aliases: list,
      gender: text,
      orientation: text,
      age: text,
      race: text,
      occupation: text,
      faction: text,
    }),
    group("abilities", { core: list, cost: text }),
    group("voice", { speechStyle: text, behaviorStyle: text }),
    group("background", { keyPastEvents: list }),
    group("fanficCanon", { canonRef: text, consistency: text, deviation: text }),
  ]),
  location: withCommonGroups([
    group("basics", { aliases: list, type: select(LOCATION_TYPE_VOCAB), scale: text, region: text }),
    group("environment", {
      terrain: text,
      climate: text,
      palette: text,
      lighting: text,
      sound: text,
      smell: text,
      moodKeywords: list,
    }),
    alone("landmarks", list),
    group("ecology", { economy: text, society: text, culture: text }),
    group("history", { origin: lines, keyPastEvents: list, currentSituation: text }),
  ]),
  prop: withCommonGroups([
    group("basics", { aliases: list, type: select(PROP_TYPE_VOCAB), rarity: text, system: text }),
    group("mechanics", { coreFunction: text, workingPrinciple: lines, useConditions: lines, limitations: lines }),
    group("appearance", {
      dimensions: text,
      visual: text,
      sound: text,
      touch: text,
      smell: text,
      moodKeywords: list,
    }),
    group("origin", { creation: lines, keyPastEvents: list, currentState: text }),
    group("value", { economic: text, scarcity: text, demanders: list }),
    group("socioCulture", { symbolism: text, perception: text, culturalLinks: list }),
  ]),
  organization: withCommonGroups([
    group("basics", {
      aliases: list,
      shortName: text,
      type: select(ORGANIZATION_TYPE_VOCAB),
      scale: text,
      domain: text,
      headquarters: text,
    }),
    group("ideology", {
      coreBelief: text,
      goalHierarchy: text,
      publicImage: text,
      hiddenFace: text,
      bottomLine: list,
      internalDisputes: list,
    }),
    group("structure", { powerStructure: text, decisionMechanism: text, factions: list }),
    group("resources", { manpower: text, economy: text, military: text, technology: text, intelligence: text }),
    group("history", { origin: lines, keyPastEvents: list }),
    group("culture", { symbols: list, internalCulture: text, taboos: list }),
    alone("memberProfile", text),
  ]),
  rule: withCommonGroups([
    group("definition", { description: lines, formalExpression: lines, nature: text }),
    group("boundaries", { applicableBoundary: lines, knownExceptions: list, loopholes: list, paradoxes: list }),
    group("basics", { type: select(RULE_TYPE_VOCAB), scope: text, level: text }),
    group("mechanism", { trigger: text, process: lines, result: text, executor: text }),
    group("costs", { violationConsequence: lines, exploitationCost: text, abuseConsequence: text }),
    alone("ecologicalImpact", text),
    group("cognition", { levels: text, misconceptions: list, infoControl: text }),
    group("origin", { origin: lines, keyPastEvents: list }),
  ]),
  visual_motif: withCommonGroups([
    group("basics", { type: select(VISUAL_MOTIF_TYPE_VOCAB), senseChannel: text, level: text, frequency: text }),
    group("definition", { coreImagery: text, abstractMeaning: text, rationale: lines }),
    alone("narrativeFunction", list),
    group("sensoryDetails", { visual: text, sound: text, touch: text, smell: text, synesthesia: text }),
    group("variants", { list, evolutionLogic: text }),
    group("themeMapping", { surface: text, middle: text, deep: text }),
    group("designConstraints", { antiAbuse: text, taboos: list, degradationWarning: text }),
  ]),
  lore: withCommonGroups([
    group("basics", { type: select(LORE_TYPE_VOCAB), genre: text, spread: text, credibility: text, period: text }),
    group("truth", { levels: text, gap: text, evidence: list }),
    group("storyBody", { fullVersion: lines, coreElements: list, storyType: text }),
    group("versionSystem", { versions: list, relations: text }),
    group("transmission", { tellingMethod: text, distortionPattern: text, infoControl: text }),
    alone("impact", text),
    alone("unsolvedMysteries", list),
    alone("emotionalAtmosphere", text),
  ]),
  golden_finger: withCommonGroups([
    group("basics", {
      aliases: list,
      type: select(GOLDEN_FINGER_TYPE_VOCAB),
      unique: { control: "boolean" },
      awakeningTime: text,
      essence: select(GOLDEN_FINGER_ESSENCE_VOCAB),
      packaging: text,
    }),
    group("abilitySystem", { coreAbility: text, derivedAbilities: list, ultimateAbility: text, boundaries: lines }),
    group("limitations", {
      hardLimits: lines,
      usageCost: lines,
      conditionLimits: lines,
      cognitiveLimits: text,
      emotionalMoralLimits: lines,
    }),
    group("growthSystem", { mode: text, resources: text, stages: text, pacing: text }),
    group("origin", { origin: lines, keyPastEvents: list }),
    group("worldRelation", { legality: text, powerSystemPosition: text, uniqueness: text }),
    group("holderRelation", { attitudeEvolution: lines, dependency: text, identity: text, sentience: text }),
    group("balance", { coreLogic: text, mechanism: lines, unsolvableDilemma: lines, shuangdianAndNuedian: lines }),
  ]),
};

/** Those that hold what every writing prompt tells of the card, and its secrets: they are open at first. */
export const isMainGroup = (type: AssetCardType, groupKey: string): boolean =>
  groupKey === "secrets" || CORE_FIELD_SPEC[type].coreFields.some(({ path }) => path[0] === groupKey);

/** As they stand in the form: the main groups first. */
export function displayGroups(type: AssetCardType): FieldGroup[] {
  // One core field is enough to lift its whole group.
  const place = ({ key }: FieldGroup) => (isMainGroup(type, key) ? 0 : 1);
  // The copy keeps `sort` from reordering the shared table. The sort is stable, so groups of equal
  // place keep their table order: for a rule, `secrets` moves up from behind `writingCheatSheet`
  // to third place, after `definition` and `boundaries`, and `basics` follows as the first of the
  // rest.
  return [...FIELD_SPEC[type]].sort((a, b) => place(a) - place(b));
}

/**
 * Takes whatever is stored: undefined, a number or an unknown text gives false. A true answer
 * narrows the type, so the value can then index `FIELD_SPEC`.
 */
export const isKnownCardType = (type: unknown): type is AssetCardType =>
  assetCardTypeSchema.options.some((known) => known === type);

/**
 * "other" is a key for grouping, filtering and labels only. It is no card type, so it must not be
 * used to look up a form.
 */
export type CardGroupKey = AssetCardType | "other";

/** Cards of a type that we do not know are kept together; they have no form. */
export const cardGroupKey = (type: unknown): CardGroupKey => (isKnownCardType(type) ? type : "other");

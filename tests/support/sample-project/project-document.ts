/*
 * Turns a story plan into the project's record in memory, without touching the disk. The chapters
 * are cut into volumes first; outline, curves, cards, promises and scene graph are then each
 * derived from the same chapters, volumes and cases. These parts refer to each other only by ids,
 * which the small functions near the end build from positions and case ids, so a change to an id's
 * form belongs there. Chapters, scenes and things are compared as objects, so a copied plan object
 * would no longer be found.
 */
import type { AssetCard, ProjectDocument, SceneGraph } from "@tessary/shared-contracts";
import { chapterId, chapterTitle, inHanzi } from "./chapter-files";
import { backgroundCast, mainCast, organizations, type Person, type Place } from "./people-and-places";
import { type PlaceKind, scenery } from "./phrases";
import {
  CHAPTERS_PER_VOLUME,
  type PlannedChapter,
  type PlannedScene,
  type StoryArc,
  type StoryPlan,
} from "./story-plan";
import { bookName, brief, lore, outline, rules, world } from "./world-texts";

/**
 * A fixed time instead of the clock, so that the same plan gives the same record on every run.
 */
const WRITTEN_AT = "2025-03-01T08:30:00.000Z";

/** The plan as the project's own record. Chapter lengths are known only once the chapters are written. */
export function projectDocument(plan: StoryPlan, lengths?: ReadonlyMap<PlannedChapter, number>): ProjectDocument {
  // The plan needs at least one chapter, and every chapter at least one scene: the code below
  // reads the last of each without checking.
  const { chapters, arcs } = plan;
  const volumes = volumesOf(chapters);
  // The seed fills the last group of the id: 42 becomes 000000000042. Padding never shortens, so a
  // seed of more than twelve digits would break the id's form. All main characters share the same
  // turning points, one per volume, taken from the case of its last chapter. A chapter's intensity
  // is its tensest scene, not the average: tensions of 0.2, 0.9 and 0.4 give 0.9.
  return {
    meta: {
      id: `00000000-0000-4000-8000-${String(plan.seed).padStart(12, "0")}`,
      name: bookName,
      type: "novel",
      logline: brief.rawRequirement,
      genre: brief.genre,
      theme: brief.theme,
      tone: brief.tone,
      version: 1,
      created_at: WRITTEN_AT,
      updated_at: WRITTEN_AT,
    },
    novel: {
      chapters: chapters.map((chapter) => chapterRecord(chapter, lengths?.get(chapter))),
      episode_chapters: Object.fromEntries(chapters.map((chapter) => [episodeId(chapter), chapterId(chapter)])),
    },
    storyboard: { shots: [] },
    creative_brief: brief,
    world_setting: {
      ...world,
      locations: [],
      rules: [],
      power_structures: [],
      taboos: [],
      visual_language: [],
      tone_rules: [],
      open_questions: [],
    },
    outline_v2: {
      ...outline,
      phases: volumes.map(outlinePhase),
      major_turning_points: [...outline.major_turning_points],
      constraints: [...outline.constraints],
    },
    episode_outlines: chapters.map(episodeOutline),
    growth_curve: mainCast.map((person) => ({
      character_id: person.id,
      start_state: person.traits.join("、"),
      desire: person.desire,
      wound_or_lack: person.fear,
      turning_points: volumes.map((volume) => ({
        turning_point: volume.at(-1)!.arc.truth,
        linked_episode_ids: [episodeId(volume.at(-1)!)],
      })),
      regressions: [],
      linked_episode_ids: [],
    })),
    pacing_curve: {
      unit: "episode",
      points: chapters.map((chapter) => ({
        refId: episodeId(chapter),
        intensity: Math.max(...chapter.scenes.map((scene) => scene.kind.tension)),
      })),
      target_shape: "一案一峰",
      risks: [],
    },
    emotion_curve: {
      unit: "scene",
      points: chapters.flatMap((chapter) =>
        chapter.scenes.map(({ id, kind: { mood }, viewpoint }) => ({
          refId: id,
          sceneMood: mood.name,
          sceneVad: { v: mood.v, a: mood.a, d: mood.d },
          characters: [{ characterId: viewpoint.id, emotion: mood.name }],
        })),
      ),
      emotional_promises: [],
      catharsis_points: [],
    },
    asset_cards: settingCards(plan),
    promise_registry: {
      promises: arcs.map((arc) => ({
        id: promiseId(arc),
        title: arc.question,
        summary: arc.event,
        payoffExpectation: arc.truth,
        status: "fulfilled",
        importance: 0.5,
        category: arc.kind.name,
        tags: [],
        source_type: "agent",
        related_asset_ids: [arc.concerned.id, arc.suspect.id, arc.thing.id],
        related_promise_ids: [],
        autoFulfill: true,
        sourceRefs: [],
      })),
      beats: arcs.flatMap(promiseBeats),
      version: 1,
      updatedBy: "agent",
    },
    scene_graph: sceneGraph(chapters, volumes),
  };
}

/**
 * The id is also the file name, so the path in the section has to match where makeSampleProject
 * writes the chapter.
 */
function chapterRecord(chapter: PlannedChapter, length: number | undefined) {
  const id = chapterId(chapter);
  // Without a length the key is left out instead of being set to 0; a measured 0 would be kept.
  // Chapter and section carry the same count because the section holds the whole chapter.
  const measured = length === undefined ? {} : { word_count: length };
  return {
    id,
    title: chapterTitle(chapter),
    sort_order: chapter.index,
    summary: summaryOf(chapter),
    summary_source: "ai" as const,
    status: "draft" as const,
    ...measured,
    sections: [{ id: `${id}_main`, sort_order: 0, content_file: `chapters/${id}.md`, ...measured }],
  };
}

function episodeOutline(chapter: PlannedChapter) {
  const { arc, index, scenes, title } = chapter;
  // In a case of one chapter both this and isLast are true: the purpose then poses the question,
  // while foreshadowing and payoffs both list it.
  const isFirst = arc.chapters[0] === chapter;
  const isLast = arc.chapters.at(-1) === chapter;
  return {
    id: episodeId(chapter),
    index,
    title,
    purpose: isFirst ? `提出疑问：${arc.question}` : isLast ? `回答疑问：${arc.question}` : `推进疑问：${arc.question}`,
    summary: summaryOf(chapter),
    core_event: scenes.at(-1)!.summary,
    character_progressions: [],
    emotional_beats: scenes.map((scene) => scene.kind.mood.name),
    pacing_beats: scenes.map((scene) => scene.kind.name),
    foreshadowing: isFirst ? [arc.question] : [],
    payoffs: isLast ? [arc.question] : [],
    dependsOn: [],
    phase_ref: phaseId(volumeIndex(chapter)),
    status: "drafted" as const,
  };
}

/**
 * Called through map, so the index is the volume's number from 0. The goal opens with the question
 * of the first chapter's case; title, antagonist and climax come from the last chapter's case.
 */
function outlinePhase(chapters: PlannedChapter[], index: number) {
  const last = chapters.at(-1)!.arc;
  return {
    id: phaseId(index),
    title: `第${inHanzi(index + 1)}卷 ${last.places[1].name}`,
    goal: `查清${chapters[0]!.arc.question}，一路查到${last.places[1].name}`,
    antagonist: last.suspect.name,
    climax: last.truth,
    estimated_chapters: chapters.length,
  };
}

/** Planted with the request, carried on by every chapter between, paid off with the truth. One beat a scene at most. */
function promiseBeats(arc: StoryArc) {
  return arc.chapters.map((chapter, at) => {
    // Tested before the plant, so a case of one chapter has a payoff and no plant. A case of three
    // chapters gives plant, advance and payoff.
    const isPayoff = at === arc.chapters.length - 1;
    const scene = isPayoff ? chapter.scenes.at(-1)! : chapter.scenes[0]!;
    return {
      id: `${promiseId(arc)}::${scene.id}`,
      promiseId: promiseId(arc),
      sceneRef: scene.id,
      episodeId: episodeId(chapter),
      kind: isPayoff ? ("payoff" as const) : at === 0 ? ("plant" as const) : ("advance" as const),
      note: scene.summary,
    };
  });
}

/**
 * Scenes follow from each other in reading order, and each leaves a question that a later scene of its case answers. One
 * line runs through the book; every volume has its own.
 */
function sceneGraph(chapters: PlannedChapter[], volumes: PlannedChapter[][]): SceneGraph {
  // Reading order for the whole book. The index in this list becomes the story time, while pos
  // starts again in each chapter: after a first chapter of five scenes, the next scene has story
  // time 5 and pos 0.
  const scenes = chapters.flatMap((chapter) => chapter.scenes.map((scene, pos) => ({ chapter, scene, pos })));
  // Holds the scene objects themselves; the last scene of each volume becomes a core anchor.
  const volumeEnds = new Set(volumes.map((volume) => volume.at(-1)!.scenes.at(-1)!));
  // Every scene is on its volume's line, and those in the last chapter of a case are on the main
  // line too. The Set keeps an asset from being listed twice when one id fills two parts.
  return {
    nodes: scenes.map(({ chapter, scene, pos }, storyTime) => ({
      id: scene.id,
      lineTags: [lineId(volumeIndex(chapter)), ...(chapter.arc.chapters.at(-1) === chapter ? [MAIN_LINE] : [])],
      episodeId: episodeId(chapter),
      storyTime,
      storyTimeLabel: scene.hour,
      presentationOrder: { chapter: chapter.index, pos },
      role: volumeEnds.has(scene) ? "core-anchor" : "normal",
      title: `${scene.place.name}${scene.kind.name}`,
      summary: scene.summary,
      assetRefs: [...new Set([scene.viewpoint.id, scene.partner.id, scene.place.id, chapter.arc.thing.id])],
    })),
    edges: scenes.flatMap(({ chapter, scene }, index) => {
      // Missing for the last scene of the book, so ten scenes have nine causal edges.
      const next = scenes[index + 1]?.scene;
      const answer = laterSceneOf(chapter.arc, scene, index);
      return [
        ...(next ? [{ id: `cause-${index + 1}`, from: scene.id, to: next.id, type: "CAUSAL" as const }] : []),
        ...(answer ? [{ id: `hook-${index + 1}`, from: scene.id, to: answer.id, type: "SUSPENSE" as const }] : []),
      ];
    }),
    lines: [
      {
        id: MAIN_LINE,
        name: "父亲的灯",
        topology_role: "converging",
        displacement: "none",
        visibility: { status: "open" },
        convergence_target: chapters.at(-1)!.scenes.at(-1)!.id,
        is_main_thread: true,
      },
      ...volumes.map((volume, index) => ({
        id: lineId(index),
        name: `${volume.at(-1)!.arc.places[1].name}之谜`,
        topology_role: "converging" as const,
        displacement: "none" as const,
        visibility: { status: "open" as const },
        convergence_target: volume.at(-1)!.scenes.at(-1)!.id,
        phase_ref: phaseId(index),
      })),
    ],
    art_overrides: [],
    version: 1,
    updatedBy: "agent",
  };
}

/**
 * The distance only spreads the targets; it wraps around the scenes that are left. With six later
 * scenes and a distance of 13, 13 % 6 = 1 picks the second of them. The last scene of a case has
 * none left, gets undefined and so no suspense edge.
 */
function laterSceneOf(arc: StoryArc, scene: PlannedScene, distance: number): PlannedScene | undefined {
  const scenes = arc.chapters.flatMap((chapter) => chapter.scenes);
  // The scene has to belong to the case: otherwise indexOf gives -1 and the whole case counts as
  // later.
  const later = scenes.slice(scenes.indexOf(scene) + 1);
  return later[distance % Math.max(1, later.length)];
}

/**
 * People are dealt out to the places in turn: with 30 places, the person at index 30 lives at the
 * first one again. A plan with people therefore needs at least one place.
 */
function settingCards({ people, places, things, arcs }: StoryPlan): AssetCard[] {
  // Keyed by the object, not the id. A thing no case uses gets the stock sentence as its summary.
  const arcOfThing = new Map(arcs.map((arc) => [arc.thing, arc]));
  return [
    ...mainCast.map((person) => mainCharacterCard(person)),
    ...backgroundCast.map(({ id, name, summary }) => ({ ...cardBase(id, name, summary), type: "character" as const })),
    ...people.map((person, index) => townspersonCard(person, places[index % places.length]!, index)),
    ...places.map(placeCard),
    ...things.map((thing) => ({
      ...cardBase(thing.id, thing.name, arcOfThing.get(thing)?.event ?? "灯行收来的旧物。"),
      type: "prop" as const,
      basics: { type: "遗物" },
      mechanics: { limitations: "宋闻只能听它一回。" },
    })),
    ...organizations.map(({ id, name, type, belief, hidden }) => ({
      ...cardBase(id, name, belief),
      type: "organization" as const,
      basics: { type },
      ideology: { coreBelief: belief, hiddenFace: hidden },
    })),
    ...rules.map(({ id, name, description, boundary, loopholes }) => ({
      ...cardBase(id, name, description),
      type: "rule" as const,
      definition: { description },
      boundaries: { applicableBoundary: boundary, loopholes: [...loopholes] },
    })),
    ...lore.map(({ id, name, summary, type }) => ({
      ...cardBase(id, name, summary),
      type: "lore" as const,
      basics: { type },
    })),
    {
      ...cardBase("gift-listening", "听物", "把旧物贴在耳边，能听见它身边最后说过的一句话。"),
      type: "golden_finger",
      basics: { type: "体质型", essence: "信息", unique: true },
      abilitySystem: { coreAbility: "听见旧物身边的最后一句话", boundaries: "听不见心声和文字" },
      limitations: { hardLimits: "每件旧物只能听一回", usageCost: "听完会聋半个时辰到一天" },
    },
  ];
}

/**
 * Each call makes its own empty arrays, so no two cards share one.
 */
function cardBase(id: string, name: string, summary: string) {
  return { id, name, summary, tags: [], relationships: [], sourceRefs: [], status: "active" as const };
}

/**
 * Takes the exact type of the cast because Person lacks the traits, fears and speech read here.
 * The spreads turn its readonly lists into ordinary arrays.
 */
function mainCharacterCard(person: (typeof mainCast)[number]): AssetCard {
  return {
    ...cardBase(person.id, person.name, person.summary),
    tier: "core",
    type: "character",
    basics: {
      aliases: [...person.aliases],
      gender: person.isWoman ? "女" : "男",
      age: person.age,
      occupation: person.occupation,
    },
    personality: { coreTraits: [...person.traits], emotionElasticity: 0.5 },
    desireAndBottomline: { coreDesire: person.desire, coreFear: person.fear, oocAnchors: [...person.never] },
    voice: { speechStyle: person.speech },
  };
}

const trades = [
  "脚夫",
  "茶博士",
  "染匠",
  "船工",
  "当铺朝奉",
  "稳婆",
  "说书人",
  "木匠",
  "卖花人",
  "更夫",
  "盐贩",
  "绣娘",
];

/**
 * The index runs over all townspeople, so the trades come round again after twelve: index 12 is a
 * 脚夫 like index 0.
 */
function townspersonCard(person: Person, place: Place, index: number): AssetCard {
  const occupation = trades[index % trades.length]!;
  return {
    ...cardBase(person.id, person.name, `${place.name}的${occupation}。`),
    tier: "micro",
    type: "character",
    basics: { gender: person.isWoman ? "女" : "男", occupation },
  };
}

/**
 * The Record type makes the compiler ask for an entry here when a new kind of place is added.
 */
const placeTypes: Record<PlaceKind, string> = {
  water: "自然地貌",
  street: "城市",
  shop: "建筑内部",
  yard: "建筑内部",
  quiet: "遗迹",
};

/**
 * Summary and landmark are neighbours in the list, wrapping at its end: with four sights, index 3
 * takes the last for the summary and the first for the landmark.
 */
function placeCard({ id, name, kind }: Place, index: number): AssetCard {
  const sights = scenery[kind];
  return {
    ...cardBase(id, name, `${sights[index % sights.length]}。`),
    type: "location",
    basics: { type: placeTypes[kind], region: "雾江两岸" },
    landmarks: [sights[(index + 1) % sights.length]!],
  };
}

/**
 * Volume lines end in a number, so this id cannot meet one of theirs.
 */
const MAIN_LINE = "line-main";
const lineId = (volume: number) => `line-${volume + 1}`;
const phaseId = (volume: number) => `phase-${volume + 1}`;
const promiseId = (arc: StoryArc) => `promise-${arc.id}`;
/**
 * Padded to four digits: index 0 is episode-0001.
 */
const episodeId = ({ index }: PlannedChapter) => `episode-${String(index + 1).padStart(4, "0")}`;
/**
 * Has to draw the same borders as volumesOf, since scenes and episodes name their line and phase
 * through this number. That holds as long as a chapter's index is its position in the plan.
 */
const volumeIndex = ({ index }: PlannedChapter) => Math.floor(index / CHAPTERS_PER_VOLUME);
const summaryOf = (chapter: PlannedChapter) => `${chapter.scenes.map((scene) => scene.summary).join("。")}。`;

/**
 * Rounding up gives the chapters left over a shorter volume of their own. No volume is ever empty,
 * which everything that reads a volume's first or last chapter relies on.
 */
function volumesOf(chapters: PlannedChapter[]): PlannedChapter[][] {
  const count = Math.ceil(chapters.length / CHAPTERS_PER_VOLUME);
  return Array.from({ length: count }, (_, index) =>
    chapters.slice(index * CHAPTERS_PER_VOLUME, (index + 1) * CHAPTERS_PER_VOLUME),
  );
}

/*
 * Plans a whole story from a seed and a chapter count before there is any prose. planStory draws
 * one pool of people, places and things, splits the chapters into cases, and lets planArc fix the
 * facts of a case before planChapter and planScene lay out its scenes. Cases and their chapters
 * point at each other, so JSON.stringify would throw on a plan with chapters. One Random passes
 * through all these steps, which makes the order of draws part of the result: a draw added or
 * moved changes what the same seed tells from there on.
 */
import { type CaseKind, caseKinds } from "./cases";
import { type Cast, fillTemplate } from "./fill-template";
import {
  mainCast,
  oldThing,
  organizations,
  type Person,
  PLACE_COUNT_LIMIT,
  type Place,
  THING_COUNT_LIMIT,
  type Thing,
  townPlace,
  townsperson,
} from "./people-and-places";
import { hours, scenery, type Weather, weathers } from "./phrases";
import { createRandom, type Random } from "./random";
import { arcStages, type SceneKind, type SceneKindName, sceneKinds } from "./scene-templates";

export interface StoryOptions {
  /**
   * A case takes as many chapters as arcStages has stages, and the last case takes what is left.
   * Zero gives a plan without cases, chapters or things.
   */
  chapters: number;
  /** Longer chapters have more scenes. */
  charactersPerChapter?: number;
  /** Another seed tells another story. */
  seed?: number;
}

export const USUAL_CHARACTERS_PER_CHAPTER = 1650;
const CHARACTERS_PER_SCENE = 800;

export interface StoryPlan {
  seed: number;
  people: Person[];
  places: Place[];
  things: Thing[];
  arcs: StoryArc[];
  chapters: PlannedChapter[];
}

/** One case, told over some chapters. */
export interface StoryArc {
  id: string;
  kind: CaseKind;
  concerned: Person;
  suspect: Person;
  thing: Thing;
  /**
   * The order counts: home, elsewhere, third. planScene takes them apart by position.
   */
  places: readonly [Place, Place, Place];
  organization: (typeof organizations)[number];
  event: string;
  question: string;
  clues: string[];
  truth: string;
  /**
   * Empty when planArc returns. planStory then pushes the same objects that stand in the plan's
   * own list.
   */
  chapters: PlannedChapter[];
}

export interface PlannedChapter {
  /** From 0, over the whole book. */
  index: number;
  title: string;
  arc: StoryArc;
  scenes: PlannedScene[];
}

export interface PlannedScene {
  id: string;
  kind: SceneKind;
  viewpoint: Person;
  partner: Person;
  place: Place;
  hour: string;
  cast: Cast;
  summary: string;
}

export const CHAPTERS_PER_VOLUME = 80;

/** Who meets whom, where and why, before a word of prose is written. Cards, outline and chapters all follow it. */
export function planStory(options: StoryOptions): StoryPlan {
  const { chapters: count, seed = 1, charactersPerChapter = USUAL_CHARACTERS_PER_CHAPTER } = options;
  // The usual 1650 characters give round(2.06) = 2 scenes. The minimum of 1 also matters to
  // planChapter, which reads the cast of the first scene for its title.
  const sceneCount = Math.max(1, Math.round(charactersPerChapter / CHARACTERS_PER_SCENE));
  const random = createRandom(seed);
  const arcCount = Math.ceil(count / arcStages.length);
  // A long book meets its people and places again.
  const people = Array.from({ length: Math.min(6 + arcCount * 3, 400) }, (_, index) => townsperson(index + seed * 7));
  const places = Array.from({ length: Math.min(12 + arcCount * 2, PLACE_COUNT_LIMIT) }, (_, index) => townPlace(index));
  const things = Array.from({ length: Math.min(arcCount, THING_COUNT_LIMIT) }, (_, index) => oldThing(index));

  const chapters: PlannedChapter[] = [];
  // The callback pushes into chapters while the cases are being built, so chapters.length is at
  // once the next index over the whole book and the number already planned.
  const arcs = Array.from({ length: arcCount }, (_, index) => {
    const arc = planArc(index, { people, places, things }, random);
    const length = Math.min(arcStages.length, count - chapters.length);
    for (let at = 0; at < length; at++) {
      // A short case still ends with the truth.
      const progress = length === 1 ? 1 : at / (length - 1);
      const chapter = planChapter(arc, { index: chapters.length, progress, sceneCount, people }, random);
      arc.chapters.push(chapter);
      chapters.push(chapter);
    }
    return arc;
  });
  return { seed, people, places, things, arcs, chapters };
}

function planArc(
  index: number,
  { people, places, things }: Pick<StoryPlan, "people" | "places" | "things">,
  random: Random,
): StoryArc {
  const [concerned, suspect] = pickApart(people, 2, random) as [Person, Person];
  // The index walks through the case kinds and the draw shifts it by up to 2, so neighbours can
  // meet: index 0 with a shift of 2 and index 1 with a shift of 1 land on the same kind.
  const kind = caseKinds[(index + random.below(3)) % caseKinds.length]!;
  // A case kind that asks for a certain kind of place needs at least one in the pool, or the pick
  // has nothing to choose from.
  const elsewhere = random.pick(places.filter((place) => !kind.elsewhere || place.kind === kind.elsewhere));
  const [home, third] = pickApart(
    places.filter((place) => place !== elsewhere),
    2,
    random,
  ) as [Place, Place];
  const organization = random.pick(organizations);
  const thing = things[index % things.length]!;
  // The names that a case's own templates can count on. Here 地 is the home; planScene sets it to
  // the place of the scene instead.
  const cast: Cast = {
    丙: concerned.name,
    伊: pronoun(concerned),
    丁: suspect.name,
    彼: pronoun(suspect),
    物: thing.name,
    地: home.name,
    彼处: elsewhere.name,
    帮: organization.name,
  };
  // Filled once: a sum or a day must be the same whenever it is spoken of.
  const fill = (template: string) => fillTemplate(template, cast, random);
  return {
    id: `arc-${String(index + 1).padStart(3, "0")}`,
    kind,
    concerned,
    suspect,
    thing,
    places: [home, elsewhere, third],
    organization,
    event: fill(kind.event),
    question: fill(kind.question),
    clues: kind.clues.map(fill),
    truth: fill(kind.truth),
    chapters: [],
  };
}

function planChapter(
  arc: StoryArc,
  { index, progress, sceneCount, people }: { index: number; progress: number; sceneCount: number; people: Person[] },
  random: Random,
): PlannedChapter {
  const weather = random.pick(Object.keys(weathers) as Weather[]);
  // Starts early enough for the scenes to take successive hours without wrapping. With more scenes
  // than hours the bound is 1, and the modulo below goes round the list.
  const firstHour = random.below(Math.max(1, hours.length - sceneCount));
  // Clues come out in step with the case. With 3 clues, progress 0.5 gives floor(1.5) = 1, and
  // progress 1 gives 3, which the minimum brings back to the last index, 2.
  const clue = arc.clues[Math.min(arc.clues.length - 1, Math.floor(progress * arc.clues.length))]!;
  const scenes = sceneKindsAt(progress, sceneCount, random).map((kind, position) =>
    planScene({
      id: `scene-${String(index + 1).padStart(4, "0")}-${position + 1}`,
      kind,
      arc,
      clue,
      hour: hours[(firstHour + position) % hours.length]!,
      weather,
      people,
      random,
    }),
  );
  return { index, title: fillTemplate(random.pick(titles), scenes[0]!.cast, random), arc, scenes };
}

/** Scenes that suit this point of the case. Long chapters go on to what comes next, but only the last one ends it. */
function sceneKindsAt(progress: number, count: number, random: Random): SceneKindName[] {
  const lastStage = arcStages.length - 1;
  // A case has no more chapters than there are stages, so the chapter before its last lies at
  // least one whole stage short and cannot round up to the ending.
  const stage = Math.round(progress * lastStage);
  if (stage === lastStage) {
    const kinds = arcStages.slice(-2).flat();
    // Counts back from the end: 2 scenes read the indexes -2 and -1, so the chapter closes on the
    // last kind of the last stage.
    return Array.from({ length: count }, (_, position) => kinds.at((position - count) % kinds.length)!);
  }
  // The slice stops short of lastStage, so a chapter near the end draws on one stage where others
  // draw on two.
  const kinds = arcStages.slice(stage, Math.min(stage + 2, lastStage)).flat();
  const first = stage === 0 ? 0 : random.below(arcStages[stage]!.length);
  return Array.from({ length: count }, (_, position) => kinds[(first + position) % kinds.length]!);
}

interface SceneSetting {
  id: string;
  kind: SceneKindName;
  arc: StoryArc;
  clue: string;
  hour: string;
  weather: Weather;
  people: readonly Person[];
  random: Random;
}

function planScene({ id, kind: kindName, arc, clue, hour, weather, people, random }: SceneSetting): PlannedScene {
  const kind: SceneKind = sceneKinds[kindName];
  // Talks among friends and the last reckoning are about what only the hero has lived through.
  const othersMayLead = kind.rounds !== "friends" && kind.rounds !== "facing";
  // Nothing is drawn when othersMayLead is false. Otherwise about three scenes in ten pick from
  // mainCast, which holds the hero too, so someone else leads less often than that.
  const viewpoint: Person = othersMayLead && random.next() < 0.3 ? random.pick(mainCast) : mainCast[0];
  // These are functions so that just the chosen one runs. Picking all three partners first would
  // use up extra draws.
  const partner = {
    friend: () => random.pick(mainCast.filter((person) => person !== viewpoint)),
    local: () => random.pick(people.filter((person) => person !== arc.concerned && person !== arc.suspect)),
    suspect: () => arc.suspect,
  }[kind.partner]();
  const [home, elsewhere, third] = arc.places;
  // Home is listed twice and so comes up about two times in three. The scene never plays
  // elsewhere, which is merely named in the cast.
  const place = random.pick([home, home, third]);
  // A key is a role, not the word itself: 她 stands for the partner's pronoun and turns into 他 when
  // the partner is a man.
  const cast: Cast = {
    甲: viewpoint.name,
    他: pronoun(viewpoint),
    乙: partner.name,
    她: pronoun(partner),
    丙: arc.concerned.name,
    伊: pronoun(arc.concerned),
    丁: arc.suspect.name,
    彼: pronoun(arc.suspect),
    物: arc.thing.name,
    地: place.name,
    彼处: elsewhere.name,
    帮: arc.organization.name,
    时辰: hour,
    天色: weathers[weather],
    景: scenery[place.kind],
    案由: arc.event,
    疑问: arc.question,
    线索: clue,
    真相: arc.truth,
  };
  return { id, kind, viewpoint, partner, place, hour, cast, summary: fillTemplate(kind.summary, cast, random) };
}

/**
 * Filled from the cast of a chapter's first scene. Some names, such as 银数 and 钟点, are not in that
 * cast and are left to fillTemplate and its random source.
 */
const titles = [
  "{物}",
  "{地}",
  "{丙}的{物}",
  "再到{彼处}",
  "{地}来客",
  "{丁}说了谎",
  "{银数}",
  "{钟点}",
  "雾里的{地}",
  "{乙}的话",
  "{藏处}",
  "谁动了{物}",
  "{彼处}没有灯",
  "{帮}的规矩",
  "{丙}没有说的事",
  "{杂物}",
  "{日数}",
  "送灯到{彼处}",
  "{地}旧事",
  "第{数}个人",
];

function pronoun(person: Person): string {
  return person.isWoman ? "她" : "他";
}

/**
 * Draws again whenever an item is already picked, comparing by reference. The list must hold at
 * least count different items, or the loop does not end.
 */
function pickApart<Item>(items: readonly Item[], count: number, random: Random): Item[] {
  const picked: Item[] = [];
  while (picked.length < count) {
    const next = random.pick(items);
    if (!picked.includes(next)) picked.push(next);
  }
  return picked;
}

import { type Cast, fillTemplate } from "./fill-template";
import { createRandom, type Random } from "./random";
import { rounds, type SceneKind } from "./scene-templates";
import type { PlannedChapter, PlannedScene, StoryPlan } from "./story-plan";

export interface ChapterProse {
  chapter: PlannedChapter;
  /** Paragraphs and scene breaks with a blank line between them, without the heading. */
  body: string;
}

/** What the writer remembers from chapter to chapter. */
interface Memory {
  paragraphs: Set<string>;
  /** The rounds of each kind, the last used at the end. */
  restedRounds: Map<SceneKind["rounds"], string[]>;
}

/** Writes the book chapter by chapter. What one chapter has too much, the next has less: the whole keeps its size. */
export function* writeChapters(plan: StoryPlan, charactersPerChapter: number): Generator<ChapterProse> {
  const random = createRandom(plan.seed);
  const memory: Memory = { paragraphs: new Set(), restedRounds: new Map() };
  let owed = 0;
  for (const chapter of plan.chapters) {
    owed += charactersPerChapter;
    // Chapters differ in length as an author's do.
    const length = owed + charactersPerChapter * (random.next() - 0.5) * 0.6;
    const scenes = chapter.scenes.map((scene) => writeScene(scene, length / chapter.scenes.length, random, memory));
    const body = scenes.map((paragraphs) => paragraphs.join("\n\n")).join(`\n\n${random.pick(sceneBreaks)}\n\n`);
    owed -= body.length;
    yield { chapter, body };
  }
}

const sceneBreaks = ["* * *", "* * *", "***", "---"];

const LONG_PARAGRAPH = 180;

/** About what the last step and the closing of a scene take. */
const ENDING_LENGTH = 120;

function writeScene({ kind, cast }: PlannedScene, length: number, random: Random, memory: Memory): string[] {
  const paragraphs: string[] = [];
  let told = 0;
  const tell = (templates: readonly string[]) => {
    const passage = freshPassage(templates, cast, random, memory.paragraphs);
    told += passage.reduce((sum, paragraph) => sum + paragraph.length + 2, 0);
    // Some stretches of narration run on in one paragraph.
    const before = paragraphs.at(-1);
    if (before && before.length < LONG_PARAGRAPH && [before, passage[0]!].every(isNarration) && random.next() < 0.5) {
      paragraphs[paragraphs.length - 1] = before + passage.shift();
    }
    paragraphs.push(...passage);
  };
  tell(kind.opening);
  for (const [index, step] of kind.steps.entries()) {
    while (told < ((length - ENDING_LENGTH) * (index + 1)) / kind.steps.length) {
      tell([nextRound(kind.rounds, random, memory)]);
    }
    tell(step);
  }
  tell(kind.closing);
  return paragraphs;
}

function isNarration(paragraph: string): boolean {
  return !paragraph.includes("“");
}

/** Takes one of those that have rested longest, so that none comes back soon. */
function nextRound(kind: SceneKind["rounds"], random: Random, { restedRounds }: Memory): string {
  const rested = restedRounds.get(kind) ?? [...rounds[kind]];
  restedRounds.set(kind, rested);
  const [round] = rested.splice(random.below(Math.ceil(rested.length / 2)), 1);
  rested.push(round!);
  return round!;
}

const DRAWS_BEFORE_ADDING = 4;

/** A passage none of whose paragraphs stands anywhere else in the book. */
function freshPassage(templates: readonly string[], cast: Cast, random: Random, written: Set<string>): string[] {
  let passage: string[] = [];
  for (let draw = 0; draw < DRAWS_BEFORE_ADDING; draw++) {
    passage = fillTemplate(random.pick(templates), cast, random).split("\n");
    if (!passage.some((paragraph) => written.has(paragraph))) break;
  }
  return passage.map((drawn) => {
    let paragraph = drawn;
    while (written.has(paragraph)) paragraph = drawn + fillTemplate(random.pick(afterthoughts), cast, random);
    written.add(paragraph);
    return paragraph;
  });
}

/** What can follow any paragraph, spoken or told. */
const afterthoughts = [
  "{声响}。",
  "{地}里静了一静，{声响}。",
  "{声响}，把后面的话盖住了。",
  "{甲}{小动作}。",
  "{乙}{小动作}，{神色}。",
  "{甲}{小动作}，{乙}也跟着{小动作}。",
  "这时候，{声响}。",
  "不知从哪里飘来一股{味}。",
  "{乙}{神色}，{甲}只当没看见，{小动作}。",
  "{路人}从旁边经过，好奇地看了两眼。",
  "{甲}{神色}。{声响}。",
  "{乙}往{藏处}瞟了一眼，{小动作}。",
  "{声响}，{甲}等那声音过去，{小动作}。",
  "{心思}。",
];

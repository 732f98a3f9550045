/*
 * Translates the chapter's release directives into phrases about what readers know, what must stay
 * hidden and what may only be hinted at. Entries are narrowed to the chapter and checked, then
 * each directive yields phrases for its mode, its actions and its forbidden moves. Phrases of one
 * kind are joined in that order into one text, and the checked directives are returned beside
 * them.
 */
import {
  type InfoReleaseMap,
  type ManipulationAction,
  type ManipulationDirective,
  type ManipulationMode,
  manipulationDirectiveSchema,
} from "@tessary/shared-contracts";
import { belongsToChapter } from "./promise-tasks";

/** What the writer is told about the reader's knowledge. */
interface ReleasePhrases {
  readerKnows?: string;
  mustHide?: string;
  hintOnly?: string;
}

export interface InfoRelease extends ReleasePhrases {
  directives: ManipulationDirective[];
}

/**
 * One mode may fill several fields: misleading the reader both hides the truth and hints at the
 * wrong one.
 */
const MODE_PHRASES: Record<ManipulationMode, (target: string) => ReleasePhrases> = {
  reveal_first: (target) => ({ readerKnows: `${target} 已向读者前置透露` }),
  sustain_unknown: (target) => ({ mustHide: `维持未知：${target}` }),
  method_foreseen: (target) => ({ hintOnly: `方法预期，仅暗示：${target}` }),
  subjective_mislead: (target) => ({ mustHide: `主观误导，隐瞒真相：${target}`, hintOnly: `引导误判：${target}` }),
};

const ACTION_PHRASES: Record<ManipulationAction, (target: string) => ReleasePhrases> = {
  plant: (target) => ({ hintOnly: `埋伏：${target}` }),
  withhold: (target) => ({ mustHide: `保留：${target}` }),
  release: (target) => ({ readerKnows: `释放：${target}` }),
  dramatic_irony: (target) => ({ readerKnows: `戏剧反讽（读者先知）：${target}`, hintOnly: `对角色隐瞒：${target}` }),
};

/** The chapter's directives, and what they mean in plain words. */
export function compileInfoRelease(
  map: InfoReleaseMap | undefined,
  episodeId: string | undefined,
  sceneIds: ReadonlySet<string>,
): InfoRelease {
  // A directive that fails its schema, such as one with an unknown mode, is dropped alone; the
  // others still count.
  const directives = (map?.entries ?? [])
    .filter((entry) => belongsToChapter(entry, episodeId, sceneIds))
    .map(({ directive }) => manipulationDirectiveSchema.safeParse(directive).data)
    .filter((directive) => directive !== undefined);
  const phrases = directives.flatMap(phrasesOf);
  // A field with no phrases gives undefined and not an empty text, so a caller can fall back with
  // `??`.
  const joined = (field: keyof ReleasePhrases) =>
    phrases.flatMap((phrase) => phrase[field] ?? []).join("；") || undefined;
  return { readerKnows: joined("readerKnows"), mustHide: joined("mustHide"), hintOnly: joined("hintOnly"), directives };
}

function phrasesOf({ mode, actions, forbiddenMoves = [], target }: ManipulationDirective): ReleasePhrases[] {
  // An empty target is described like a missing one.
  const described = target || "（未指定目标）";
  const phrases = [MODE_PHRASES[mode](described), ...actions.map((action) => ACTION_PHRASES[action](described))];
  if (forbiddenMoves.length > 0) phrases.push({ mustHide: `禁止透露：${forbiddenMoves.join("、")}` });
  return phrases;
}

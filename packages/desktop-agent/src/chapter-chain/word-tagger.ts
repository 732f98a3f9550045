import { createRequire } from "node:module";
import type { Jieba } from "@node-rs/jieba";
import type { TaggedToken } from "@tessary/shared-contracts";

/** Undefined until it was first needed, null where it cannot be loaded. */
let segmenter: Jieba | null | undefined;

/** Says whether words can be tagged here. The first call loads the dictionary, which takes 0.2 s. */
export function isPosTaggerAvailable(): boolean {
  segmenter ??= segmenter === null ? null : loadSegmenter();
  return segmenter !== null;
}

/** The words in text order; none where they cannot be tagged. Names that the dictionary lacks are tagged "x". */
export function tagChinese(text: string): TaggedToken[] {
  if (text === "" || !isPosTaggerAvailable()) return [];
  try {
    return segmenter?.tag(text, true).map(({ word, tag }) => ({ token: word, pos: tag })) ?? [];
  } catch {
    // The signals that need words are then skipped, as on a machine without the segmenter.
    return [];
  }
}

function loadSegmenter(): Jieba | null {
  const require = createRequire(import.meta.url);
  try {
    const { Jieba }: typeof import("@node-rs/jieba") = require("@node-rs/jieba");
    const { dict }: typeof import("@node-rs/jieba/dict.js") = require("@node-rs/jieba/dict.js");
    return Jieba.withDict(dict);
  } catch {
    return null;
  }
}

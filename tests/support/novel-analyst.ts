import type { ReceivedRequest, ScriptedReply } from "./model-server";
import { plainText } from "./model-server/received-request";
import { acceptFlashbacks, collectSettings, dateEvents, drawPortraits } from "./novel-analyst/canon";
import { condenseFinding, findCraft, labelChapter, portrayStyle } from "./novel-analyst/craft";
import { chooseNames, judgePairs, readFacts } from "./novel-analyst/first-passes";
import { type KnownNames, sampleNames } from "./novel-analyst/known-names";
import { annotateScene, readBook, readGroupOfArcs, reviewChapter } from "./novel-analyst/reports";

interface Question {
  /** The text that is asked about. */
  material: string;
  /** The same with the instructions before it. */
  prompt: string;
  names: KnownNames;
}

/** By a word that only this question has: a heading, or a field of the reply. */
const answers: readonly [mark: string, answer: (question: Question) => unknown][] = [
  ["【候选表（序号 | 名字 | 出现频次）】", ({ material, names }) => chooseNames(material, names)],
  ["【待整理的拆书发现】", ({ material }) => condenseFinding(material)],
  ["foreshadowPlanted", ({ material, names }) => readFacts(material, names)],
  ["sameEntity", ({ material }) => judgePairs(material)],
  ["paraRanges", ({ material, names }) => collectSettings(material, names)],
  ["antiVoice", ({ material }) => drawPortraits(material)],
  ["storyTimeLabel", ({ material }) => dateEvents(material)],
  ["intentional", ({ material }) => acceptFlashbacks(material)],
  ["expositionSpans", ({ material }) => labelChapter(material)],
  ["craftHint", ({ prompt, material }) => findCraft(prompt, material)],
  ["prohibitions", ({ material }) => portrayStyle(material)],
  // The whole book is also read from the drafts of its groups, which carry the groups' headings.
  ["整体结构判定", ({ material }) => readBook(material)],
  ["本组各段概览", ({ material }) => readGroupOfArcs(material)],
  ["章导读", ({ material }) => reviewChapter(material)],
  ["逐词细读", ({ material }) => annotateScene(material)],
];

/**
 * Answers every question that the deconstruction of a novel asks, from the paragraphs in the question, with ranges and
 * quotations that stand in the book. It knows the names of `sampleNovel`; another novel brings its own.
 */
export function answerAboutNovel(
  { system = "", user }: { system?: string; user: string },
  names = sampleNames(),
): string {
  const prompt = `${system}\n${user}`;
  const answer = answers.find(([mark]) => prompt.includes(mark))?.[1];
  if (!answer) throw new Error(`No question about a novel: ${prompt}`);
  const reply = answer({ prompt, material: user, names });
  return typeof reply === "string" ? reply : JSON.stringify(reply);
}

/** The same for a model server: `server.answer(novelAnalyst())`. */
export function novelAnalyst(names = sampleNames()): (request: ReceivedRequest) => ScriptedReply | undefined {
  return ({ endpoint, prompt, body }) => {
    if (endpoint !== "chat") return undefined;
    const user = plainText(body.messages?.findLast(({ role }) => role === "user")?.content);
    return answerAboutNovel({ system: prompt, user }, names);
  };
}

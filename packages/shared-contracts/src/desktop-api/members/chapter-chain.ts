import { request } from "../member-kinds";

/** The chapter chain. */
export const chapterChainMembers = {
  runChapterChain: request("tessary:run-chapter-chain").as<(input: unknown) => unknown>(),
  resumeChapterChain: request("tessary:resume-chapter-chain").as<(input: unknown) => unknown>(),
  chapterDerivationStatus: request("tessary:chapter-derivation-status").as<(input: unknown) => unknown>(),
  reExtractChapter: request("tessary:re-extract-chapter").as<(input: unknown) => unknown>(),
  compileRevisionIntent: request("tessary:compile-revision-intent").as<(input: unknown) => unknown>(),
};

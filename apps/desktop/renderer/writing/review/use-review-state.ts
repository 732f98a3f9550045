import { useAppStore } from "../../store/use-app-store";

/** What the author has begun to decide about a paused run. While `inFlight`, nothing else can be decided. */
export function useReviewState(sessionId: string) {
  const selection = useAppStore((state) => state.reviewSelectionBySession[sessionId]);
  const instruction = useAppStore((state) => state.passageWishBySession[sessionId] ?? "");
  const compiledIntent = useAppStore((state) => state.compiledIntentBySession[sessionId]);
  const compileError = useAppStore((state) => state.intentCompileErrorBySession[sessionId]);
  const isResuming = useAppStore((state) => state.reviewResumingBySession[sessionId] === true);
  const isCompiling = useAppStore((state) => state.intentCompilingBySession[sessionId] === true);
  const inFlight = isResuming || isCompiling;
  return { selection, instruction, compiledIntent, compileError, isResuming, isCompiling, inFlight };
}

interface Wish {
  instruction: string;
  /** The text in which the passage was selected. */
  draftText: string;
  chapterContext?: string;
}

/** Has the instruction for the selected passage turned into an intent that the author can confirm. */
export function compileWish(sessionId: string, { instruction, draftText, chapterContext }: Wish): void {
  const { compileIntent, reviewSelectionBySession } = useAppStore.getState();
  const { text, from, to } = reviewSelectionBySession[sessionId] ?? { text: "", from: 0, to: 0 };
  const wish = instruction.trim();
  if (text && wish) void compileIntent(text, wish, from, to, draftText, chapterContext, sessionId);
}

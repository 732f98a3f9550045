/*
 * Opens the writing page in its review phase. The run of the conversation is selected only if the
 * store has one; otherwise no selection is made here.
 */
import { useAppStore } from "../../store/use-app-store";

/** Shows what a conversation's chapter run waits for. */
export function openChapterReview(sessionId: string | undefined): void {
  const { chainRunBySession, setActivePage, setSelectedChainSessionId, setWritingPhase } = useAppStore.getState();
  setActivePage("writing");
  if (sessionId && chainRunBySession[sessionId]) setSelectedChainSessionId(sessionId);
  setWritingPhase("review");
}

/*
 * Sends a passage and the author's instruction to the main process and files the answer under the
 * session, as either a compiled intent or an error. A flag per session marks the request as under
 * way, and starting one clears the former result.
 */
import { errorMessage, type RevisionIntentAnswer } from "@tessary/shared-contracts";
import { translate } from "../../locales/translate";
import type { CreateSlice } from "../create-slice";
import { withEntry, withoutKey } from "../keyed-records";
import { stillOpen } from "../project/still-open";

/** What the author wants of a passage of the draft, with the draft that it stands in. */
export interface PassageWish {
  selectedPassage: string;
  userInstruction: string;
  selectionFrom: number;
  selectionTo: number;
  draftText: string;
  chapterContext?: string;
}

/** Has the wish turned into an intent that a redo can follow. A failure shows beside the wish. */
export const createCompileIntent: CreateSlice<(sessionId: string, wish: PassageWish) => Promise<void>> =
  (set, get, desktop) => async (sessionId, wish) => {
    const projectPath = get().currentProject?.path;
    // While a session's flag is set, a second request for it is dropped.
    if (!projectPath || get().intentCompilingBySession[sessionId]) return;
    const isStillOpen = stillOpen(get);
    set((state) => ({
      intentCompilingBySession: { ...state.intentCompilingBySession, [sessionId]: true },
      intentCompileErrorBySession: withoutKey(state.intentCompileErrorBySession, sessionId),
      compiledIntentBySession: withoutKey(state.compiledIntentBySession, sessionId),
    }));

    // A rejected call becomes an ordinary answer without an intent, so the flag below is cleared
    // then too.
    const answer = await desktop
      .compileRevisionIntent({ projectPath, sessionId, ...wish })
      .catch((error): RevisionIntentAnswer => ({ intent: null, error: errorMessage(error) }));
    // This comes before the project check: returning first would leave the flag set and block the
    // session's later requests.
    set((state) => ({ intentCompilingBySession: withoutKey(state.intentCompilingBySession, sessionId) }));
    if (!isStillOpen()) return;
    const error = answer.intent ? null : answer.error || translate(get().resolvedLocale, "agent.intentNotUnderstood");
    set((state) => ({
      compiledIntentBySession: withEntry(state.compiledIntentBySession, sessionId, answer.intent),
      intentCompileErrorBySession: withEntry(state.intentCompileErrorBySession, sessionId, error),
    }));
  };

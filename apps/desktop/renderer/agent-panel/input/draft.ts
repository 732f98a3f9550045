import { create } from "zustand";
import { storage } from "../../store/storage";

const DRAFT_KEY = "agentDraft";

/**
 * The message that the author is typing. It outlives the composer, which goes whenever history or settings open, and the
 * window.
 */
export const useDraft = create<{ text: string }>(() => ({ text: storage.getString(DRAFT_KEY, "") }));
useDraft.subscribe(({ text }) => storage.set(DRAFT_KEY, text));

export const setDraft = (text: string): void => useDraft.setState({ text });

/** Puts another text behind what is typed already. */
export const addToDraft = (text: string): void => useDraft.setState((draft) => ({ text: joined(draft.text, text) }));

/** Sends the message away and empties the draft. One that does not go comes back, in front of what was typed since. */
export async function sendDraft(send: (message: string) => Promise<boolean>): Promise<void> {
  const { text } = useDraft.getState();
  setDraft("");
  let isSent = false;
  try {
    isSent = await send(text.trim());
  } finally {
    if (!isSent) useDraft.setState((draft) => ({ text: joined(text, draft.text) }));
  }
}

function joined(first: string, second: string): string {
  if (first.trim() === "") return second;
  return second.trim() === "" ? first : `${first}\n${second}`;
}

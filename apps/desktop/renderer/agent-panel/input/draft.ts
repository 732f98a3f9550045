import { isRecord } from "@tessary/shared-contracts";
import { create } from "zustand";
import { loadLastProject } from "../../store/project/last-project";
import { normalizeProjectPathForCompare } from "../../store/project/project-paths";
import { storage } from "../../store/storage";
import { useAppStore } from "../../store/use-app-store";

const DRAFTS_KEY = "agentDrafts";
/** Earlier windows kept one draft for all projects. */
const COMMON_DRAFT_KEY = "agentDraft";

/**
 * The messages that the author is typing, one for each project. They outlive the composer, which goes whenever history or
 * settings open, and the window.
 */
const useDrafts = create<Readonly<Record<string, string>>>(storedDrafts);

export const useDraft = (): string => {
  const project = useAppStore(projectInView);
  return useDrafts((drafts) => drafts[project] ?? "");
};

export const getDraft = (): string => useDrafts.getState()[currentProject()] ?? "";

export const setDraft = (text: string): void => changeDraft(currentProject(), () => text);

/** Puts another text behind what is typed already. */
export const addToDraft = (text: string): void => changeDraft(currentProject(), (typed) => joined(typed, text));

/** Sends the message away and empties the draft. One that does not go comes back, in front of what was typed since. */
export async function sendDraft(send: (message: string) => Promise<boolean>): Promise<void> {
  const project = currentProject();
  const text = getDraft();
  setDraft("");
  let isSent = false;
  try {
    isSent = await send(text.trim());
  } finally {
    if (!isSent) changeDraft(project, (typed) => joined(text, typed));
  }
}

const projectInView = ({ currentProject }: { currentProject: { path: string } | null }): string =>
  keyOf(currentProject?.path);

const currentProject = (): string => projectInView(useAppStore.getState());

const keyOf = (projectPath = ""): string => normalizeProjectPathForCompare(projectPath);

function changeDraft(project: string, changed: (typed: string) => string): void {
  const { [project]: typed = "", ...others } = useDrafts.getState();
  const text = changed(typed);
  const drafts = text === "" ? others : { ...others, [project]: text };
  useDrafts.setState(drafts, true);
  storage.set(DRAFTS_KEY, drafts);
}

function storedDrafts(): Record<string, string> {
  const stored = storage.get(DRAFTS_KEY);
  const drafts = Object.entries(isRecord(stored) ? stored : {}).filter(
    (entry): entry is [string, string] => typeof entry[1] === "string",
  );
  const common = storage.getString(COMMON_DRAFT_KEY, "");
  if (common === "") return Object.fromEntries(drafts);
  const taken = Object.fromEntries([[keyOf(loadLastProject()?.path), common], ...drafts]);
  storage.set(DRAFTS_KEY, taken);
  storage.remove(COMMON_DRAFT_KEY);
  return taken;
}

function joined(first: string, second: string): string {
  if (first.trim() === "") return second;
  return second.trim() === "" ? first : `${first}\n${second}`;
}

/*
 * Puts a chosen passage before the agent as an attachment anchored in its file, then sends a
 * ready-made request for every action but `attach`. The attachment is added before the message
 * goes out.
 */
import { errorMessage } from "@tessary/shared-contracts";
import { translate } from "../locales/translate";
import type { ChosenPassage, SelectionAction } from "../rich-text/rich-text-editor-props";
import type { AppStore } from "../store/app-store";
import { flushPendingEditorContent } from "../store/file-tabs/editor-flush";
import { anchorInFile } from "./file-places";

const REQUESTS = {
  review: "editor.aiReviewPrompt",
  continue: "editor.aiContinuePrompt",
  polish: "editor.aiPolishPrompt",
  attach: undefined,
} satisfies Record<SelectionAction, string | undefined>;

/**
 * A passage of 25 characters is labelled with its first 20 and an ellipsis; the attachment's
 * `text` still holds all of it.
 */
const LABEL_LENGTH = 20;

/** Lays a passage of a file before the agent, with the request that goes with it. */
export function askAboutPassage(
  { getState }: Pick<AppStore, "getState">,
  path: string,
  action: SelectionAction,
  passage: ChosenPassage,
): void {
  // Has to run before `getState()`, or the anchor would be worked out from a tab text that lacks
  // the latest typing.
  flushPendingEditorContent();
  const { openFiles, addAttachment, setAgentPanelOpen, sendAgentMessage, resolvedLocale } = getState();
  const fileText = openFiles.find((tab) => tab.path === path)?.content ?? "";
  const { text } = passage;
  addAttachment({
    type: "selection",
    id: crypto.randomUUID(),
    label: text.length > LABEL_LENGTH ? `${text.slice(0, LABEL_LENGTH)}…` : text,
    text,
    sourceType: "file",
    filePath: path,
    anchor: anchorInFile(fileText, passage),
  });
  setAgentPanelOpen(true);
  const request = REQUESTS[action];
  // `attach` has no request, so it ends here with the panel open and nothing sent.
  if (!request) return;
  sendAgentMessage(translate(resolvedLocale, request)).catch((error) =>
    console.warn("[file-editors] the agent was not asked:", errorMessage(error)),
  );
}

import { translate } from "../../locales/translate";
import type { AppStore } from "../../store/app-store";
import { useToastStore } from "../../store/toasts";
import { addToDraft } from "../input/draft";
import { settledMessages } from "../settled-messages";
import { conversationFacts } from "./conversation-facts";

/** Sends what the author said last again, with all that was attached. If nothing has come of it, it moves down. */
export async function sendLastAgain({ getState }: AppStore): Promise<void> {
  const { agentMessages, resolvedLocale, truncateAgentMessages, sendAgentMessage } = getState();
  const { lastRequest, isUnanswered } = conversationFacts(settledMessages(agentMessages));
  if (!lastRequest) return;
  const { id, content, references = [] } = lastRequest;
  const takenBack = isUnanswered ? await truncateAgentMessages(id) : undefined;
  if (takenBack?.ok === false && takenBack.reason === "running") {
    // The stop has not got through yet.
    useToastStore.getState().showToast(translate(resolvedLocale, "agent.sessionRunBusy"), "warning", 5000);
    return;
  }
  const isSent = await sendAgentMessage(content, references);
  if (takenBack?.ok && !isSent) addToDraft(content);
}

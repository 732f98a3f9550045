/*
 * Draws the primary button that turns the author to the agent through the store.
 */
import { Button } from "../../kit/button";
import type { Lookup } from "../../locales/translate";
import { useAppStore } from "../../store/use-app-store";

export const BackToChat = ({ t }: { t: Lookup }) => (
  <Button primary onClick={() => useAppStore.getState().turnToAgent()}>
    {t("writing.outcome.backToChat")}
  </Button>
);

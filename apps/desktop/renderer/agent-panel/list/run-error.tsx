import { Button } from "../../kit/button";
import { Notice } from "../../kit/notice";
import { errorText } from "../../locales/error-text";
import type { Lookup } from "../../locales/translate";
import type { AppState } from "../../store/app-store";
import { useAppStore } from "../../store/use-app-store";

interface RunErrorProps {
  error: string;
  onRetry: (() => void) | undefined;
  t: Lookup;
}

/** Why there is no answer. Whatever the settings can mend leads there. */
export function RunError({ error, onRetry, t }: RunErrorProps) {
  const isWithoutModel = !useAppStore(hasModel) && isAboutModelChoice(error);
  const openModelSettings = () => useAppStore.getState().setSettingsDialogOpen(true, "model");
  return (
    <Notice
      tone={isWithoutModel ? "plain" : "danger"}
      role="alert"
      actions={
        <>
          {isAboutModelChoice(error) && (
            <Button small onClick={openModelSettings}>
              {t(isWithoutModel ? "settings.emptyAction" : "nav.settings")}
            </Button>
          )}
          {onRetry && (
            <Button small onClick={onRetry}>
              {t("agent.retry")}
            </Button>
          )}
        </>
      }
    >
      {isWithoutModel ? t("settings.emptyTitle") : errorText(error, t)}
    </Notice>
  );
}

const hasModel = ({ modelConfig }: AppState): boolean =>
  modelConfig.keys.some(({ models }) => models.some(({ enabled }) => enabled));

/** A model that cannot be chosen is told of with the key that should have it, and one whose key is refused by that kind. */
const isAboutModelChoice = (error: string): boolean => /\bkey '|^agent\.fallbackKindAuth/.test(error);

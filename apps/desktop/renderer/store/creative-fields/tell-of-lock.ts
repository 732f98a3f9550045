import type { CreativeFieldKey } from "@tessary/shared-contracts";
import { type TextValues, translate } from "../../locales/translate";
import type { AppStore } from "../app-store";
import { useToastStore } from "../toasts";

const SHOWN_MS = 8000;

/** Says that a lock has refused a change, and offers to open it: most fields have no page with a lock of their own. */
export function tellOfLock(
  { getState }: Pick<AppStore, "getState">,
  fields: readonly CreativeFieldKey[],
  key: string,
  values: TextValues = {},
): void {
  const { resolvedLocale, currentProject } = getState();
  const unlock = () => {
    const { currentProject: openProject, fieldMetadata, toggleFieldLock } = getState();
    if (openProject?.path !== currentProject?.path) return;
    for (const field of fields) if (fieldMetadata[field]?.locked) toggleFieldLock(field);
  };
  const action = { label: translate(resolvedLocale, "settingPage.locked.unlock"), onClick: unlock };
  useToastStore.getState().showToast(translate(resolvedLocale, key, values), "warning", SHOWN_MS, action);
}

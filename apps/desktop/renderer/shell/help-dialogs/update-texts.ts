/*
 * Turns the result of a check for updates into the title and text of a dialog, with one case for
 * each status. Wording goes through the given lookup, except that a failed check shows the message
 * it carries as it stands.
 */
import type { Lookup } from "../../locales/translate";
import type { UpdateResult } from "../../store/updates/update-slice";

/** What the author reads of a check for updates. */
export function updateTexts(result: UpdateResult, t: Lookup): { title: string; text: string } {
  switch (result.status) {
    case "available": {
      const { isMajor, currentVersion: current, latestVersion: latest } = result;
      const title = t(isMajor ? "update.newMajor" : "update.available");
      return { title, text: t("update.availableDesc", { current, latest }) };
    }
    case "up-to-date":
      return { title: t("update.upToDate"), text: t("update.upToDateDesc", { current: result.currentVersion }) };
    case "dev":
      return { title: t("update.title"), text: t("update.devDesc", { current: result.currentVersion }) };
    case "error":
      return { title: t("update.error"), text: result.message };
  }
}

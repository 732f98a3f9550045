/*
 * Carries the style sections of a job into a card file of the open project. The steps run in a
 * fixed order: fetch the product, check its shape, ask the author, save the card if it is open
 * with changes, then have the store write it. Failures along the way end in the same kind of
 * notice, and a change of project ends the run silently.
 */
import { DECON_STYLE_SECTION_HEADINGS, DECON_STYLE_SECTION_KEYS, errorMessage } from "@tessary/shared-contracts";
import { translate } from "../../locales/translate";
import { requestConfirm } from "../../shell/dialogs/request-confirm";
import { saveOpenTexts } from "../../store/file-tabs/save-open-texts";
import { normalizePath } from "../../store/project/project-paths";
import { stillOpen } from "../../store/project/still-open";
import { tellAuthor } from "../../store/tell-author";
import { useAppStore } from "../../store/use-app-store";
import { isDeconStylePayloadLike } from "../payload-shapes";

const STYLE_CARD = "settings/style.md";

/** Writes the style of the book into the style card of the open project, once the author has agreed. */
export async function exportStyle(jobId: string): Promise<void> {
  const { currentProject: project, fetchDeconProducts, exportDeconStyle, resolvedLocale } = useAppStore.getState();
  if (!project?.projectId) return;
  // Taken before the first await and asked again after the fetch, the dialog and the saving. The
  // path and id of the project were read at the start, so going on after a switch would write into
  // a project that is no longer open.
  const isStillOpen = stillOpen(useAppStore.getState);
  const t = (key: string, values?: Record<string, string | number>) => translate(resolvedLocale, key, values);
  const tellFailure = (level: "warning" | "error", message: string) =>
    tellAuthor(useAppStore, level, "decon.output.styleExportFailed", { message });

  try {
    const products = await fetchDeconProducts(jobId, { pass: "p4:style" });
    if (!isStillOpen()) return;
    const style = products.find(({ unit }) => unit === "all")?.payload;
    // Also catches a job without an "all" row, since the payload is then undefined.
    if (!isDeconStylePayloadLike(style)) {
      tellFailure("warning", t("decon.output.styleEmpty"));
      return;
    }
    // The names follow the order of the shared key list, not that of the payload. Heading marks
    // are cut off for the dialog, so "## Rhythm" reads "Rhythm".
    const sections = DECON_STYLE_SECTION_KEYS.filter((key) => Object.hasOwn(style.sections, key)).map((key) =>
      DECON_STYLE_SECTION_HEADINGS[key].replace(/^#+ /, ""),
    );
    const isSure = await requestConfirm({
      title: t("decon.output.styleExportConfirmTitle"),
      message: `${t("decon.output.styleExportConfirmBody", { count: sections.length })}\n${sections.join(t("common.listSeparator"))}`,
      confirmLabel: t("decon.output.styleExport"),
    });
    if (!isSure || !isStillOpen()) return;

    // The sections go into the card on the disk, between those that the author wrote.
    const card = normalizePath(`${project.path}/${STYLE_CARD}`);
    // The predicate limits the saving to the card, and other open files keep their unsaved
    // changes. A result other than undefined names what could not be saved, and the export must
    // then not touch the disk.
    const unsaved = await saveOpenTexts(useAppStore.getState, (path) => path === card);
    if (!isStillOpen()) return;
    if (unsaved !== undefined) {
      tellFailure("error", t("fileEditor.saveFailedToast", { names: unsaved }));
      return;
    }
    const reply = await exportDeconStyle(jobId, project.projectId);
    // An empty message falls back to the error value.
    if (!reply.ok) tellFailure("error", reply.message || reply.error);
    else tellAuthor(useAppStore, "success", "decon.output.styleExportDone", { count: reply.writtenSections.length });
  } catch (error) {
    tellFailure("error", errorMessage(error));
  }
}

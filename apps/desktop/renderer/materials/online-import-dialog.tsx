/*
 * Shows the dialog for importing pages of the web, with one tab for a pasted address and one for a
 * search. Both tabs start their imports through the same runImportUrls, so they share one busy
 * flag, one chosen scope and one list of results below. A batch is checked first, then imported
 * page by page, and at its end the materials list is reloaded. The dialog cannot be closed through
 * its own controls while a batch runs.
 */
import {
  MATERIAL_ONLINE_IMPORT_MAX_BATCH,
  type MaterialLane,
  type MaterialOnlineCategory,
} from "@tessary/shared-contracts";
import { useState } from "react";
import { Button } from "../kit/button";
import { Field } from "../kit/field";
import { IconButton } from "../kit/icon-button";
import { Notice } from "../kit/notice";
import { Select } from "../kit/select";
import { Tabs } from "../kit/tabs";
import { TextInput } from "../kit/text-input";
import { useI18n } from "../locales/use-i18n";
import { PageDialog } from "../shell/dialogs/page-dialog";
import { onEnter } from "../shell/keys";
import { materialRequests } from "../store/materials/material-requests";
import { openLane } from "../store/materials/open-lane";
import { tellAuthor } from "../store/tell-author";
import { useAppStore } from "../store/use-app-store";
import { type ImportedPage, importPages, normalizeUrlInput } from "./online-import-batch";
import styles from "./online-import-dialog.module.css";
import { OnlineImportResults } from "./online-import-results";
import { CategoryField, type OnlineImportWayProps } from "./online-import-way";
import { OnlineSearch } from "./online-search";

type Scope = MaterialLane["scope"];

/** Keeps pages of the web as materials: one address, or what a search finds. */
export function OnlineImportDialog({ onClose }: { onClose: () => void }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const hasProject = useAppStore((state) => state.currentProject !== null);
  const [tab, setTab] = useState<"url" | "search">("url");
  // Starts with the scope that needs no open project.
  const [scope, setScope] = useState<Scope>("global");
  const { busy, pages, runImportUrls } = useImportBatch(scope);
  const title = t("materials.online.title");
  // PageDialog calls this as well as the close button, so disabling the button alone would not
  // keep the dialog open during a batch.
  const requestClose = () => {
    if (!busy) onClose();
  };
  const way = { busy, runImportUrls, t };
  return (
    <PageDialog title={title} onClose={requestClose} className={styles.dialog}>
      <header className={styles.head}>
        <h2>{title}</h2>
        <span>{t("materials.online.scopeLabel")}</span>
        <Select
          quiet
          aria-label={t("materials.online.scopeLabel")}
          value={scope}
          disabled={busy}
          onValueChange={setScope}
          options={[
            { value: "global", label: t("materials.scope.global") },
            { value: "project", label: t("materials.scope.project"), disabled: !hasProject },
          ]}
        />
        <IconButton icon="close" label={t("materials.online.close")} disabled={busy} onClick={requestClose} />
      </header>
      <Tabs
        value={tab}
        onValueChange={setTab}
        items={[
          { value: "url", label: t("materials.online.tabUrl") },
          { value: "search", label: t("materials.online.tabSearch") },
        ]}
        panelClassName={styles.panel}
      >
        {scope === "project" && !hasProject && <Notice tone="warning">{t("materials.online.needProject")}</Notice>}
        {/* Each keeps what was typed and found while the other is shown. */}
        <div hidden={tab !== "url"}>
          <PastedAddress {...way} />
        </div>
        <div hidden={tab !== "search"}>
          <OnlineSearch {...way} />
        </div>
      </Tabs>
      <OnlineImportResults pages={pages} t={t} />
    </PageDialog>
  );
}

function useImportBatch(scope: Scope) {
  const [busy, setBusy] = useState(false);
  // Rows are added and never cleared here, so the results of earlier batches stay until the dialog
  // is unmounted.
  const [pages, setPages] = useState<ImportedPage[]>([]);

  const runImportUrls: OnlineImportWayProps["runImportUrls"] = async (urls, category, onAccepted) => {
    // Nothing is said in these cases, and onAccepted is not called either.
    if (busy || urls.length === 0) return;
    // A batch that is too long is refused as a whole instead of being cut; one of exactly the
    // maximum passes.
    if (urls.length > MATERIAL_ONLINE_IMPORT_MAX_BATCH) {
      tellAuthor(useAppStore, "warning", "materials.online.batchOverflow", { max: MATERIAL_ONLINE_IMPORT_MAX_BATCH });
      return;
    }
    // It holds for the whole batch, whatever project is opened meanwhile.
    const lane = openLane({ materialsScope: scope, currentProject: useAppStore.getState().currentProject });
    // Without a lane nothing starts and the caller keeps its input, because onAccepted has not
    // been called yet.
    if (!lane) {
      tellAuthor(useAppStore, "warning", "materials.online.needProject");
      return;
    }
    setBusy(true);
    // Comes after all the checks and before the first request, so a caller may clear its input
    // here knowing that the batch was taken on.
    onAccepted?.();
    const { importOnlineMaterial } = materialRequests(useAppStore.desktop);
    // setPages can be passed as it is, because a React state setter accepts the updater functions
    // that importPages produces. Each page gets the same lane and category.
    await importPages(urls, (url) => importOnlineMaterial({ ...lane, url, category }), setPages);
    // Reached also when pages fail, since importPages turns a rejected request into a row and does
    // not throw.
    setBusy(false);
    // Once for the batch, not for each page. It is not awaited, so the dialog is free again while
    // the list loads.
    void useAppStore.getState().loadMaterialsList(true);
  };
  return { busy, pages, runImportUrls };
}

/**
 * The text and the category live here, and the dialog only hides this component when the other tab
 * is shown, so both survive the change.
 */
function PastedAddress({ busy, runImportUrls, t }: OnlineImportWayProps) {
  const [pasted, setPasted] = useState("");
  const [category, setCategory] = useState<MaterialOnlineCategory>("community-wiki");
  function handleUrlImport() {
    // Enter leads here too, where the disabled state of the button does not apply, so a blank
    // field is answered with the same warning as any other text that is no web address.
    const url = normalizeUrlInput(pasted);
    if (url === null) tellAuthor(useAppStore, "warning", "materials.online.failureKind.bad-url");
    else void runImportUrls([url], category, () => setPasted(""));
  }
  return (
    <div className={styles.way}>
      <Field label={t("materials.online.urlLabel")} disabled={busy}>
        <TextInput
          value={pasted}
          onValueChange={setPasted}
          placeholder={t("materials.online.urlPlaceholder")}
          onKeyDown={onEnter(handleUrlImport)}
        />
      </Field>
      <CategoryField category={category} onChoose={setCategory} busy={busy} t={t} />
      <Button primary className={styles.import} busy={busy} disabled={!pasted.trim()} onClick={handleUrlImport}>
        {t(busy ? "materials.online.importing" : "materials.online.import")}
      </Button>
    </div>
  );
}

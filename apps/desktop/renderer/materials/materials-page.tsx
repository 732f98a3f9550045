/*
 * Shows the materials page: a tab for each scope, the import area with its feedback, and the list.
 * The page starts the loading, and the list subscribes to what arrives in the store, so no data is
 * passed from one to the other. For each row the list joins the material with its ledger, progress
 * and busy mark by materialId. The action functions keep their identity, which lets an entry skip
 * rendering while its own values are unchanged.
 */
import type { CraftDistillLedger, CraftDistillProgressEvent, MaterialSummary } from "@tessary/shared-contracts";
import { memo, useEffect, useMemo, useState } from "react";
import { materialDistillBadge } from "../craft/craft-view";
import { Button } from "../kit/button";
import { EmptyState } from "../kit/empty-state";
import { IconButton } from "../kit/icon-button";
import { Notice } from "../kit/notice";
import { TabbedPage } from "../kit/tabbed-page";
import { WindowedRows } from "../kit/windowed-rows";
import { useI18n } from "../locales/use-i18n";
import { useAppStore } from "../store/use-app-store";
import { ImportArea } from "./import-area";
import { ImportFeedback } from "./import-feedback";
import { type MaterialActions, useMaterialActions } from "./material-actions";
import { MaterialRow } from "./material-row";
import rowStyles from "./material-row.module.css";
import styles from "./materials-page.module.css";
import { OnlineImportDialog } from "./online-import-dialog";
import { ProvenanceForm } from "./provenance-form";

/**
 * Serves both the refresh button and the retry after an error. It passes true, where the effect of
 * the page passes false, and reads the store on the click, so no component has to subscribe for
 * it.
 */
const reload = () => void useAppStore.getState().loadMaterialsList(true);

/** The author's library of reference texts, of the open project or of all. */
export function MaterialsPage() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const scope = useAppStore((state) => state.materialsScope);
  const project = useAppStore((state) => state.currentProject);
  // While this is true the page behind is inert. The dialog is therefore rendered beside that
  // element and not within it, where it could not be used either.
  const [onlineImportOpen, setOnlineImportOpen] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each project has a list of its own
  useEffect(() => {
    // Runs on mount and whenever the path or id of the project changes, which includes closing it,
    // when both become undefined. Taking the functions from getState keeps them out of the
    // dependencies.
    const state = useAppStore.getState();
    void state.loadMaterialsList(false);
    void state.loadCraftDistillLedgers(false);
  }, [project?.path, project?.projectId]);
  return (
    <>
      <div inert={onlineImportOpen}>
        <TabbedPage
          title={t("materials.title")}
          value={scope}
          onValueChange={useAppStore.getState().setMaterialsScope}
          items={[
            { value: "project", label: t("materials.scope.project"), disabled: !project },
            { value: "global", label: t("materials.scope.global") },
          ]}
          actions={
            <>
              <Button small onClick={() => setOnlineImportOpen(true)}>
                {t("materials.online.open")}
              </Button>
              <IconButton icon="refresh" label={t("materials.action.refresh")} placement="top" onClick={reload} />
            </>
          }
        >
          <ImportArea t={t} />
          <ImportFeedback t={t} />
          <MaterialList />
        </TabbedPage>
      </div>
      {onlineImportOpen && <OnlineImportDialog onClose={() => setOnlineImportOpen(false)} />}
    </>
  );
}

/**
 * Each name is also the end of a translation key, and the order has to match the cells of
 * MaterialRow. The buttons at the end of a row have no heading.
 */
const COLUMNS = ["name", "medium", "quality", "chapters", "chars", "time"] as const;

function MaterialList() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  // The selector yields a plain boolean, so other changes to the project do not redraw the list
  // through it.
  const hasNoLane = useAppStore((state) => state.materialsScope === "project" && !state.currentProject);
  const materials = useAppStore((state) => state.materialsList);
  const isLoading = useAppStore((state) => state.materialsListLoading);
  const error = useAppStore((state) => state.materialsListError);
  const openId = useAppStore((state) => state.materialDetailId);
  const progress = useAppStore((state) => state.craftDistillProgress);
  const ledgers = useAppStore((state) => state.craftDistillLedgers);
  // Rebuilt only when the ledgers change, so each row finds its own without a search. If two
  // ledgers had the same materialId, the later one would count.
  const ledgerOf = useMemo(() => new Map(ledgers.map((ledger) => [ledger.materialId, ledger])), [ledgers]);
  // Called once for the whole list, so the busy ids outlive a row that is unmounted while its work
  // goes on.
  const { actions, busyIds } = useMaterialActions();

  // The order of these checks matters: the missing project comes first, and emptiness last, so
  // that a list still loading or failed is not called empty.
  if (hasNoLane) return <p className={styles.status}>{t("materials.scope.projectDisabledHint")}</p>;
  // Only a load with nothing to show yet takes this place; a reload leaves the present rows
  // visible.
  if (isLoading && materials.length === 0) return <p className={styles.status}>{t("materials.list.loading")}</p>;
  // An error replaces the rows even if some are still held.
  if (error !== null) {
    const retry = (
      <Button small onClick={reload}>
        {t("materials.list.retry")}
      </Button>
    );
    return (
      <Notice tone="danger" role="alert" className={styles.error} actions={retry}>
        {t("materials.list.error", { message: error })}
      </Notice>
    );
  }
  if (materials.length === 0) return <EmptyState title={t("materials.list.empty")} />;
  return (
    <div className={styles.list}>
      <div className={rowStyles.head}>
        {COLUMNS.map((column) => (
          <span key={column} className={rowStyles.column}>
            {t(`materials.list.${column}`)}
          </span>
        ))}
      </div>
      <WindowedRows
        keptKey={openId}
        rows={materials.map((material) => {
          const { materialId } = material;
          // Everything is picked out for this one material, because memo compares the props one by
          // one. Handing over the whole progress record or busyIds would redraw all entries drawn
          // at every report about a single one.
          const entry = {
            material,
            ledger: ledgerOf.get(materialId),
            run: progress[materialId],
            isOpen: materialId === openId,
            isBusy: busyIds.includes(materialId),
            actions,
          };
          // The view is a function, so WindowedRows can create the element for just the rows it
          // draws.
          return { key: materialId, view: () => <MaterialEntry {...entry} /> };
        })}
      />
    </div>
  );
}

interface MaterialEntryProps {
  material: MaterialSummary;
  ledger: CraftDistillLedger | undefined;
  /** What is heard of its distillation while it runs. */
  run: CraftDistillProgressEvent | undefined;
  isOpen: boolean;
  isBusy: boolean;
  actions: MaterialActions;
}

/** Drawn again only when something of its own has changed, though a running distillation reports every second. */
const MaterialEntry = memo(({ material, ledger, run, isOpen, isBusy, actions }: MaterialEntryProps) => {
  // Also the key under which the single run is wrapped for materialDistillBadge, which takes
  // collections; an empty list or record says that nothing is known.
  const { materialId } = material;
  return (
    <>
      <MaterialRow
        row={material}
        expanded={isOpen}
        busy={isBusy}
        distill={materialDistillBadge(materialId, ledger ? [ledger] : [], run ? { [materialId]: run } : {})}
        onToggleProvenance={() => actions.toggleProvenance(material)}
        onReingest={() => actions.reingest(material)}
        onDelete={() => actions.remove(material)}
        onOpenDerived={() => actions.openDerived(material)}
        onReveal={() => actions.reveal(material)}
        onDistill={() => actions.distill(material)}
        onOpenCraft={() => actions.openCraft(material)}
      />
      {isOpen && <ProvenanceForm materialId={materialId} />}
    </>
  );
});
// The arrow function given to memo has no name of its own, so React's developer tools need this
// one.
MaterialEntry.displayName = "MaterialEntry";

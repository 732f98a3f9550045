/*
 * Shows the list of jobs beside the chosen one, with a wizard for new jobs on top. Jobs, names,
 * the selection and the wizard's state all live in the store; the page loads the first two and
 * passes the names down to the list and the panel. Jobs refer to their material by a reference, so
 * the names are loaded separately and read again when jobs turn up whose material has no name yet.
 */
import { parseDeconMaterialRef } from "@tessary/shared-contracts";
import { useEffect } from "react";
import { Button } from "../kit/button";
import { Codex } from "../kit/codex";
import { EmptyState } from "../kit/empty-state";
import { IconButton } from "../kit/icon-button";
import { useI18n } from "../locales/use-i18n";
import { useAppStore } from "../store/use-app-store";
import styles from "./deconstruction-page.module.css";
import { JobList } from "./job-list";
import { DeconJobPanel } from "./job-panel/job-panel";
import { DeconNewJobWizard } from "./new-job-wizard";

/** Where whole novels are taken apart, and what was found in them. */
export function DeconPage() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const selectedJobId = useAppStore((state) => state.deconSelectedJobId);
  const isWizardOpen = useAppStore((state) => state.deconWizardOpen);
  const { loadDeconJobs, loadMaterialNames, setDeconWizardOpen } = useAppStore.getState();
  // The void drops the promise, since an effect may return nothing but a cleanup function.
  useEffect(() => void loadDeconJobs(), [loadDeconJobs]);

  const jobs = useAppStore((state) => state.deconJobs);
  const materialNames = useAppStore((state) => state.materialNames);
  // The ids are joined into one string as the dependency of the effect below, because a new array
  // would differ on every render. Names are thus read on mount and whenever the set of unnamed
  // jobs changes; a job that stays unnamed leaves the string as it was and causes no endless
  // reloading.
  const unnamed = jobs.filter(({ materialRef }) => !isNamed(materialRef, materialNames)).map(({ jobId }) => jobId);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a novel may have come in after the names were read
  useEffect(() => void loadMaterialNames(true), [unnamed.join()]);

  function refresh() {
    void loadDeconJobs(true);
    void loadMaterialNames(true);
  }
  // While the wizard is open, the page behind it is inert and takes neither focus nor clicks. The
  // wizard is drawn outside that element, as it would be inert too if it were inside.
  return (
    <>
      <div className={styles.page} inert={isWizardOpen}>
        <Codex
          title={t("decon.title")}
          tools={
            <>
              <Button onClick={() => setDeconWizardOpen(true)}>{t("decon.list.newJob")}</Button>
              <IconButton icon="refresh" label={t("decon.action.refresh")} onClick={refresh} />
            </>
          }
          list={<JobList materialNames={materialNames} />}
        >
          {selectedJobId === null ? (
            <EmptyState title={t(jobs.length > 0 ? "decon.list.choose" : "decon.list.empty")} />
          ) : (
            <DeconJobPanel materialNames={materialNames} />
          )}
        </Codex>
      </div>
      {isWizardOpen && <DeconNewJobWizard onClose={() => setDeconWizardOpen(false)} />}
    </>
  );
}

function isNamed(materialRef: string, names: Readonly<Record<string, string>>): boolean {
  const material = parseDeconMaterialRef(materialRef);
  // A reference that does not parse counts as named, since no reading of names could resolve it.
  // For the others it is the entry that matters, so a name that is present but empty counts as
  // well.
  return !material || Object.hasOwn(names, material.materialId);
}

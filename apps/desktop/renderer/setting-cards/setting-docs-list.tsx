/*
 * Lists the document entries it is given as button rows, or puts a hint in their place while a
 * reading drags on or when a finished one found nothing. A press takes the project path from the
 * store at that moment, not from a prop, and opens the file of that name in the settings folder.
 */
import { useEffect, useState } from "react";
import { Row } from "../kit/row";
import type { Lookup } from "../locales/translate";
import { openProjectFile } from "../project-files/open-project-file";
import { useAppStore } from "../store/use-app-store";
import { type SettingDocs, settingDocsFolder } from "./setting-documents";
import styles from "./setting-page.module.css";

/** The project's setting documents. Pressed, one opens in a tab. */
export function SettingDocsList({ docs, t }: { docs: SettingDocs; t: Lookup }) {
  if (useLasting(docs.loading)) return <p className={styles.hint}>{t("settingPage.docs.loading")}</p>;
  if (docs.loaded && docs.entries.length === 0) return <p className={styles.hint}>{t("settingPage.docs.empty")}</p>;
  return (
    <div className={styles.docs}>
      {docs.entries.map(({ name, label }) => (
        <Row key={name} as="button" icon="article" name={label} onClick={() => void openDocument(name)} />
      ))}
    </div>
  );
}

async function openDocument(name: string) {
  const path = useAppStore.getState().currentProject?.path;
  if (path) await openProjectFile(useAppStore, `${settingDocsFolder(path)}/${name}`);
}

/** A list that is read again does not blink: its old entries stay for the moment that takes. */
function useLasting(isLoading: boolean): boolean {
  const [isLasting, setIsLasting] = useState(false);
  useEffect(() => {
    if (!isLoading) return;
    // A reading that ends within 200 ms shows no loading hint at all: the cleanup clears the timer
    // as soon as loading turns false or the list unmounts.
    const timer = setTimeout(() => setIsLasting(true), 200);
    return () => {
      clearTimeout(timer);
      setIsLasting(false);
    };
  }, [isLoading]);
  return isLasting;
}

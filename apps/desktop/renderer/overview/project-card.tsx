/*
 * Shows and edits the name, logline and synopsis of a project beside its cover. Typing goes to
 * local state and to the store at once, and saving to disk follows after a pause. Changes that
 * come from elsewhere are taken over from the store, but not while typed text is still waiting for
 * its save. Two refs, known and isUnsaved, tell the card's own changes from foreign ones.
 */
import { errorMessage } from "@tessary/shared-contracts";
import { useLayoutEffect, useRef, useState } from "react";
import { Badge } from "../kit/badge";
import { InPlaceInput, InPlaceText } from "../kit/in-place";
import { useI18n } from "../locales/use-i18n";
import type { ProjectRecord } from "../store/project/project-record";
import { useAppStore } from "../store/use-app-store";
import { useLatestFlush } from "../store/use-latest-flush";
import { Cover } from "./cover";
import styles from "./overview.module.css";

/** What the work is called and what it is about. Its text is edited where it stands. */
export function ProjectCard({ project }: { project: ProjectRecord }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const { texts, change } = useProjectTexts(project);
  const isRead = useAppStore((state) => state.projectDocumentHydrated);
  // Before the plan has been read, there may be a text that only looks missing, and typing would replace it.
  const inviting = (text: string, key: string) => (text || isRead ? { placeholder: t(key) } : { readOnly: true });
  return (
    <section className={styles.titlecard}>
      <Cover />
      <div>
        <div className={styles.work}>
          <InPlaceInput
            value={texts.name}
            aria-label={t("overview.projectName")}
            placeholder={t("overview.projectName")}
            onChange={(event) => change("name", event.target.value)}
          />
          <Badge>{t(project.type === "novel" ? "overview.typeNovel" : "overview.typeScript")}</Badge>
        </div>
        <InPlaceText
          className={styles.logline}
          value={texts.logline}
          aria-label={t("overview.loglinePlaceholder")}
          {...inviting(texts.logline, "overview.loglinePlaceholder")}
          onChange={(event) => change("logline", event.target.value)}
        />
        <InPlaceText
          className={styles.synopsis}
          rows={2}
          value={texts.synopsis}
          aria-label={t("overview.synopsisPlaceholder")}
          {...inviting(texts.synopsis, "overview.synopsisPlaceholder")}
          onChange={(event) => change("synopsis", event.target.value)}
        />
      </div>
    </section>
  );
}

/**
 * A missing logline or synopsis becomes "", which the inputs need and which makes the comparison
 * below work on plain texts.
 */
const textsOf = ({ name, logline = "", synopsis = "" }: ProjectRecord) => ({ name, logline, synopsis });
type ProjectTexts = ReturnType<typeof textsOf>;

function useProjectTexts(project: ProjectRecord) {
  const stored = textsOf(project);
  const [texts, setTexts] = useState(stored);
  /** As last taken from the store or given to it. */
  const known = useRef(stored);
  // True from the first keystroke until the save begins. A ref is enough, since nothing on the
  // screen depends on it.
  const isUnsaved = useRef(false);
  const save = useLatestFlush<true>(() => {
    // Cleared before the save starts, so that typing during the save marks the texts as unsaved
    // again.
    isUnsaved.current = false;
    const { saveProject } = useAppStore.getState();
    // They stay unsaved in the store, which saves them with the next occasion.
    saveProject().catch((error) => console.warn("[overview] the project's details:", errorMessage(error)));
  });

  // A layout effect runs before the browser paints, so a text from elsewhere does not first appear
  // in its old form.
  useLayoutEffect(() => {
    const next = textsOf(project);
    const { name, logline, synopsis } = known.current;
    // Compared with known and not with the shown texts: an emptied name input shows "" while the
    // store holds "长夜", and a comparison with the input would put the name back under the author's
    // hands.
    const isKnown = next.name === name && next.logline === logline && next.synopsis === synopsis;
    if (isKnown || isUnsaved.current) return;
    known.current = next;
    setTexts(next);
  }, [project]);

  return {
    texts,
    change(field: keyof ProjectTexts, text: string) {
      setTexts((shown) => ({ ...shown, [field]: text }));
      // A work is never without a name.
      const value = field === "name" ? text || project.name : text;
      // Must be set before the store is updated. The update brings a new project record, and the
      // effect above then recognizes its texts as the card's own.
      known.current = { ...known.current, [field]: value };
      isUnsaved.current = true;
      // An emptied logline is stored as undefined, and textsOf reads it back as "", which equals
      // the value in known.
      useAppStore.getState().updateProjectMeta({ [field]: value || undefined });
      // The value held is a mere sign that something waits; the texts themselves are in the store
      // already.
      save.hold(true);
    },
  };
}

/*
 * Draws the recent work on a project: the versions that the caller passes in, then the last
 * chapters from the store. A version leads to the timeline panel, a chapter to its place in the
 * writing view. Versions are shown as they come, in number and order; only the chapters are sorted
 * and cut here.
 */
import type { CommitRecord } from "@tessary/shared-contracts";
import { useMemo } from "react";
import { relativeTime } from "../git-versioning/relative-time";
import { versionTitle } from "../git-versioning/version-title";
import { Badge } from "../kit/badge";
import { Row } from "../kit/row";
import type { Lookup } from "../locales/translate";
import { useMinuteHand } from "../shell/use-minute-hand";
import { useAppStore } from "../store/use-app-store";
import { chapterLabel } from "../writing/observed-run";
import { openWriting } from "../writing/open-chapter";
import styles from "./overview.module.css";

const RECENT_CHAPTERS = 3;

/** The newest versions and chapters. */
export function Activity({ t, versions }: { t: Lookup; versions: readonly CommitRecord[] }) {
  // Asked for only where there are versions, because the chapter rows show no time that could go
  // out of date.
  useMinuteHand(versions.length > 0);
  // Before the document is read, an empty list does not yet mean that there is no activity, so
  // that note waits for this.
  const isRead = useAppStore((state) => state.projectDocumentHydrated);
  const chapters = useAppStore((state) => state.novelChapters);
  // The highest `sortOrder` counts as newest, whenever a chapter was last edited: of 1 to 5, this
  // keeps 5, 4 and 3. `toSorted` leaves the store's own array untouched.
  const recent = useMemo(
    () => chapters.toSorted((a, b) => b.sortOrder - a.sortOrder).slice(0, RECENT_CHAPTERS),
    [chapters],
  );
  const { setActiveSidebarPanel } = useAppStore.getState();
  return (
    <section>
      <h2>{t("overview.activity")}</h2>
      <div className={styles.activity}>
        {versions.map(({ oid, message, tag, timestamp }) => (
          <Row
            as="button"
            key={oid}
            icon="commit"
            name={versionTitle(message, t)}
            note={relativeTime(timestamp, t)}
            onClick={() => setActiveSidebarPanel("timeline")}
          >
            {tag && <Badge>{tag}</Badge>}
          </Row>
        ))}
        {recent.map((chapter) => (
          <Row
            as="button"
            key={chapter.id}
            icon="description"
            name={chapterLabel(chapter, t)}
            onClick={() => void openWriting(chapter)}
          />
        ))}
      </div>
      {isRead && versions.length + recent.length === 0 && <p className={styles.faint}>{t("overview.noActivity")}</p>}
    </section>
  );
}

/*
 * Lists the patches that can be applied, each chapter followed by its own, and offers a button to
 * apply those of the ticked chapters. Ticking a chapter changes the store, and the new choice
 * comes back from the parent as `selected`. The button applies nothing itself: it opens the
 * confirmation, which starts the run.
 */
import type { LintFixPatch } from "@tessary/shared-contracts";
import { useMemo } from "react";
import { Button } from "../../kit/button";
import { Checkbox } from "../../kit/checkbox";
import type { Lookup } from "../../locales/translate";
import { useAppStore } from "../../store/use-app-store";
import { LinesInView } from "./lines-in-view";
import styles from "./lint-panel.module.css";
import { type ChapterPatches, isDeletionPatch } from "./lint-view";

interface LintFixesProps {
  /**
   * `selected` must hold the very objects of this list, not copies, because a chapter counts as
   * ticked when `includes` finds it by identity.
   */
  chapters: readonly ChapterPatches[];
  /** Those among them that the author has ticked. */
  selected: readonly ChapterPatches[];
  chapterName: (chapterId: string) => string;
  t: Lookup;
}

/** What can be mended without a model, chapter by chapter. */
export function LintFixes({ chapters, selected, chapterName, t }: LintFixesProps) {
  const isApplying = useAppStore((state) => state.lintApplying);
  const setLintConfirmOpen = useAppStore((state) => state.setLintConfirmOpen);
  // One flat list, as `LinesInView` needs: two chapters with two patches and one patch make five
  // lines. A chapter is told from a patch by its `patches` field. Kept between renders so that a
  // tick does not build it anew.
  const lines = useMemo(() => chapters.flatMap((chapter) => [chapter, ...chapter.patches]), [chapters]);
  if (chapters.length === 0) return <p className={styles.faint}>{t("lint.noFixes")}</p>;
  return (
    <>
      <LinesInView lines={lines}>
        {(line) =>
          "patches" in line ? (
            <ChapterLine chapter={line} name={chapterName(line.chapterId)} isSelected={selected.includes(line)} t={t} />
          ) : (
            <PatchLine patch={line} t={t} />
          )
        }
      </LinesInView>
      <Button
        small
        className={styles.apply}
        busy={isApplying}
        disabled={selected.length === 0}
        onClick={() => setLintConfirmOpen(true)}
      >
        {t(isApplying ? "lint.applying" : "lint.applyFix")}
      </Button>
    </>
  );
}

interface ChapterLineProps {
  chapter: ChapterPatches;
  name: string;
  isSelected: boolean;
  t: Lookup;
}

/**
 * The tick is drawn from the prop, not from state of its own, so it changes once the store has
 * changed and the parent has rendered again.
 */
function ChapterLine({ chapter: { chapterId, patches, deletions }, name, isSelected, t }: ChapterLineProps) {
  const toggleLintChapterSelected = useAppStore((state) => state.toggleLintChapterSelected);
  return (
    <Checkbox checked={isSelected} onCheckedChange={() => toggleLintChapterSelected(chapterId)}>
      {name}
      <span className={styles.faint}>{t("lint.fixPatchCount", { n: patches.length, del: deletions })}</span>
    </Checkbox>
  );
}

function PatchLine({ patch, t }: { patch: LintFixPatch; t: Lookup }) {
  const { ruleId, span } = patch;
  // Stays undefined for a rule the store has no text for, and the line then shows no title.
  const title = useAppStore((state) => state.lintRules[ruleId]?.title);
  return (
    <span className={styles.patch}>
      {isDeletionPatch(patch) ? (
        <span className={styles.deletion}>{t("lint.fixDelete")}</span>
      ) : (
        <span>{t("lint.fixReplace")}</span>
      )}
      <span>{title}</span>
      <span className={styles.faint}>{`L${span.line}:C${span.column}`}</span>
    </span>
  );
}

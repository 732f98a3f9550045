/*
 * Lets the author go through proposed terms, approving each or merging it into an active one, and
 * lists the active and merged terms below. The terms live in the store and are split by status on
 * render; the one local state is the merge target chosen for each proposed term. Approving and
 * merging both go through the store's actions and tell the author the outcome. The lists follow
 * from the store, so nothing is moved between them here.
 */
import type { CraftTerm } from "@tessary/shared-contracts";
import { useMemo, useState } from "react";
import { Badge } from "../kit/badge";
import { Button } from "../kit/button";
import { Select } from "../kit/select";
import { WindowedRows } from "../kit/windowed-rows";
import { useI18n } from "../locales/use-i18n";
import { sendAndTell } from "../shell/send-and-tell";
import { tellAuthor } from "../store/tell-author";
import { useAppStore } from "../store/use-app-store";
import { CategoryChip } from "./craft-chips";
import page from "./craft-page.module.css";
import { termDisplay } from "./craft-view";
import styles from "./terms-view.module.css";

/** The vocabulary: proposed terms to be approved or merged, then all others. */
export function CraftTermsView() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const terms = useAppStore((state) => state.craftTerms);
  const isLoading = useAppStore((state) => state.craftTermsLoading);
  /** By the id of the proposed term. */
  const [mergeTargets, setMergeTargets] = useState<Readonly<Record<string, string>>>({});
  // One pass for each status, keeping the order of the store's list within each group. It is
  // worked out again when the terms change, not when a merge target is picked.
  const { pending, active, merged } = useMemo(() => {
    const withStatus = (status: CraftTerm["status"]) => terms.filter((term) => term.status === status);
    return { pending: withStatus("pending"), active: withStatus("active"), merged: withStatus("merged") };
  }, [terms]);
  // Only active terms are offered, so a proposed term cannot be merged into another proposed or an
  // already merged one. The category is part of the label, which tells apart terms of the same
  // name. The first entry has an empty value and stands for no choice.
  const targets = [
    { value: "", label: t("craft.terms.mergeTargetPlaceholder") },
    ...active.map(({ termId, name, category }) => ({
      value: termId,
      label: `${name}${t("common.dot")}${t(`craft.category.${category}`)}`,
    })),
  ];
  // Builds on the latest choices rather than on those of this render, so setting one term's target
  // does not undo a choice made for another in the meantime.
  const setTarget = (termId: string, target: string) => setMergeTargets((chosen) => ({ ...chosen, [termId]: target }));

  async function approve({ termId, name }: CraftTerm) {
    // The name is taken from the term beforehand, so it can still be told after the term has left
    // the pending list.
    const reply = await sendAndTell(() => useAppStore.getState().approveCraftTerm(termId), "craft.toast.termFailed");
    if (reply) tellAuthor(useAppStore, "success", "craft.toast.termApproved", { name });
  }
  async function merge({ termId, name }: CraftTerm) {
    const target = mergeTargets[termId];
    // There is no target if none was ever picked (undefined) or the placeholder was picked again
    // (an empty string). The merge button is disabled under the same condition.
    if (!target) return;
    const { mergeCraftTerm } = useAppStore.getState();
    const reply = await sendAndTell(() => mergeCraftTerm(termId, target), "craft.toast.termFailed");
    if (!reply) return;
    tellAuthor(useAppStore, "success", "craft.toast.termMerged", { name, count: reply.movedCardCount });
    // The choice is cleared after a success alone. A merge that failed returns earlier and keeps
    // its target, so the author can try again without choosing anew.
    setTarget(termId, "");
  }
  return (
    <>
      <h2 className={page.head}>{t("craft.terms.pendingTitle", { count: pending.length })}</h2>
      {isLoading && terms.length === 0 && <p className={page.status}>{t("craft.list.loading")}</p>}
      {!isLoading && pending.length === 0 && <p className={page.status}>{t("craft.terms.pendingEmpty")}</p>}
      {pending.map((term) => (
        <div key={term.termId} className={styles.term}>
          <span>{term.name}</span>
          <CategoryChip category={term.category} t={t} />
          <span className={styles.actions}>
            {/* The next term moves up: a double click would approve it unread. */}
            <Button small onClick={({ detail: presses }) => presses < 2 && void approve(term)}>
              {t("craft.terms.approve")}
            </Button>
            <Select
              aria-label={t("craft.terms.mergeTargetPlaceholder")}
              className={styles.target}
              value={mergeTargets[term.termId] ?? ""}
              options={targets}
              onValueChange={(target) => setTarget(term.termId, target)}
            />
            <Button small disabled={!mergeTargets[term.termId]} onClick={() => void merge(term)}>
              {t("craft.terms.merge")}
            </Button>
          </span>
        </div>
      ))}
      <h2 className={page.head}>{t("craft.terms.allTitle", { count: active.length })}</h2>
      <WindowedRows
        rows={[...active, ...merged].map(({ termId, name, category, mergedInto }) => ({
          key: termId,
          // Active terms come first and merged ones after them, though the heading above counts
          // just the active ones. For a merged term, the one that took it over is looked up by id
          // in the full list.
          view: () => (
            <div className={styles.term}>
              <span>{name}</span>
              <CategoryChip category={category} t={t} />
              {mergedInto && <Badge>{t("craft.terms.mergedInto", { target: termDisplay(mergedInto, terms) })}</Badge>}
            </div>
          ),
        }))}
      />
    </>
  );
}

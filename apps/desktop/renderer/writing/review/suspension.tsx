/*
 * Explains why a run stopped before drafting, with a hint, a list of reasons and a closing note.
 * The suspension's kind chooses both the hint and where the reasons come from: "verify_exhausted"
 * reads the gaps, and every other kind reads the evidence.
 */
import type { ResearchSuspension } from "@tessary/shared-contracts";
import type { Lookup } from "../../locales/translate";
import card from "./review-card.module.css";

/** Why a chapter was not begun. There is no draft yet. */
export function SuspensionCard({ suspension, t }: { suspension: ResearchSuspension; t: Lookup }) {
  const { kind, rounds } = suspension;
  const isExhausted = kind === "verify_exhausted";
  return (
    <section className={card.part} aria-label={t("agent.suspensionTitle")}>
      <h3>{t("agent.suspensionTitle")}</h3>
      <p>{isExhausted ? t("agent.suspensionHintExhausted", { rounds }) : t("agent.suspensionHintContradiction")}</p>
      <ul className={card.list}>
        {reasons(suspension, t).map((reason, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: two reasons may read the same
          <li key={at}>{reason}</li>
        ))}
      </ul>
      <p className={card.hint}>{t("agent.suspensionNote")}</p>
    </section>
  );
}

function reasons({ kind, gaps = [], evidence }: ResearchSuspension, t: Lookup): string[] {
  // Evidence is not looked at for this kind, just as gaps are ignored for the others.
  if (kind === "verify_exhausted") {
    return gaps.map(({ desc, source_hint: hint }) => t("agent.suspensionGapItem", { desc, hint }));
  }
  // Missing evidence or a missing list becomes an empty list. Contradictions come first: 1 of them
  // and 2 deviations give 3 items in that order.
  const { contradictions = [], deviations = [] } = evidence ?? {};
  return [
    ...contradictions.map(({ desc }) => t("agent.suspensionContradictionItem", { desc })),
    ...deviations.map(({ scene_ref: scene, plan_says: plan, brief_says: brief, reason }) =>
      t("agent.suspensionDeviationItem", { scene, plan, brief, reason }),
    ),
  ];
}

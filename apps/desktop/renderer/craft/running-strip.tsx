/*
 * Shows running distillations as badges, in a strip across all materials and as a single badge at
 * the head of one material's cards. The strip joins progress events with ledgers, whereas the
 * single badge knows just the event that it is given. Both take their wording from the same
 * helpers, so a run reads the same in either place.
 */
import type { CraftDistillLedger, CraftDistillProgressEvent } from "@tessary/shared-contracts";
import { Badge } from "../kit/badge";
import type { Lookup } from "../locales/translate";
import { materialLabel } from "../material-library/material-label";
import styles from "./craft-page.module.css";
import { distillationText, phaseAndTime, runningDistillations } from "./distillations";

interface RunningStripProps {
  progress: Readonly<Record<string, CraftDistillProgressEvent>>;
  ledgers: readonly CraftDistillLedger[];
  materialNames: Readonly<Record<string, string>>;
  t: Lookup;
}

export function RunningStrip({ progress, ledgers, materialNames, t }: RunningStripProps) {
  const runs = runningDistillations(progress, ledgers);
  if (runs.length === 0) return null;
  // Running materials get a badge each, while waiting ones are merely counted.
  const running = runs.filter(({ status }) => status === "running");
  // Every run here is either running or pending, so the rest are the pending ones: five runs of
  // which two are running leave three waiting.
  const waiting = runs.length - running.length;
  return (
    <div className={styles.chips}>
      {running.map((run) => (
        <Badge key={run.materialId} tone="work" hint={materialNames[run.materialId] || run.materialId}>
          {`${materialLabel(materialNames, run.materialId)}${t("common.dot")}${distillationText(run, t)}`}
        </Badge>
      ))}
      {/* A batch can be hundreds. */}
      {waiting > 0 && <Badge tone="work">{`${t("craft.distill.pendingBadge")}${t("common.dot")}${waiting}`}</Badge>}
    </div>
  );
}

/** At the head of a material's cards, while the material is distilled. */
export function LiveBadge({ run, t }: { run?: CraftDistillProgressEvent; t: Lookup }) {
  if (run?.status === "pending") return <Badge tone="work">{distillationText(run, t)}</Badge>;
  // A missing run ends here as well as one that is over, so callers may pass whatever their lookup
  // by material yields.
  if (run?.status !== "running") return null;
  return (
    <Badge tone="work" hint={t("craft.distill.runningTooltip", phaseAndTime(run, t))}>
      {distillationText(run, t)}
    </Badge>
  );
}

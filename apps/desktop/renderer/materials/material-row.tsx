/*
 * Draws one material as a row of the list, with its figures, badges and buttons. The row changes
 * nothing itself: each button calls a function handed in by the parent, and only the locale comes
 * from the store. While the material is busy, the chapter cell and the notes of a failure are
 * drawn from the last idle state of the row, whereas the name, quality, length and time follow the
 * current one.
 */
import type { MaterialSummary } from "@tessary/shared-contracts";
import { useEffect, useRef } from "react";
import type { MaterialDistillBadge } from "../craft/craft-view";
import { Badge } from "../kit/badge";
import { IconButton } from "../kit/icon-button";
import { Tooltip } from "../kit/tooltip";
import { errorText } from "../locales/error-text";
import type { Lookup } from "../locales/translate";
import { useI18n } from "../locales/use-i18n";
import { formatCount } from "../shell/format-count";
import { formatMoment } from "../shell/format-moment";
import { useAppStore } from "../store/use-app-store";
import { DistillBadge } from "./distill-badge";
import styles from "./material-row.module.css";
import { mediumLabel } from "./provenance-vocabulary";

interface MaterialRowProps {
  row: MaterialSummary;
  /** Its provenance is shown below. */
  expanded: boolean;
  /** It is being deleted or ingested again. */
  busy?: boolean;
  /**
   * When it is absent no badge is drawn, and RowActions takes it that no distillation is under
   * way.
   */
  distill?: MaterialDistillBadge;
  onToggleProvenance: () => void;
  onReingest: () => void;
  onDelete: () => void;
  onOpenDerived: () => void;
  onReveal: () => void;
  onDistill: () => void;
  onOpenCraft: () => void;
}

/**
 * Without as const the values would widen to string, and date format options accept only certain
 * words such as "2-digit".
 */
const INGESTED_AT = { year: "numeric", month: "2-digit", day: "2-digit", hour: "2-digit", minute: "2-digit" } as const;

/**
 * What is left after the named props are the callbacks, gathered as actions and spread into
 * RowActions.
 */
export function MaterialRow({ row, expanded, busy = false, distill, ...actions }: MaterialRowProps) {
  const locale = useAppStore((state) => state.resolvedLocale);
  const { t } = useI18n(locale);
  const calm = useCalmRow(row, busy);
  return (
    <article className={styles.row} aria-label={row.name} aria-busy={busy || undefined}>
      <div className={styles.name} title={row.sourcePath}>
        <span>{row.name}</span>
        <Badge tone="settled">{t(`materials.format.${row.format}`)}</Badge>
        {distill && (
          <DistillBadge badge={distill} onDistill={actions.onDistill} onOpenCraft={actions.onOpenCraft} t={t} />
        )}
      </div>
      <div>
        <Badge>{mediumLabel(row.medium, t)}</Badge>
        {row.tier !== "unspecified" && <Badge>{t(`materials.tier.${row.tier}`)}</Badge>}
      </div>
      <Quality row={row} t={t} />
      {calm.status === "failed" && calm.parseNotes.length > 0 ? (
        <p>{calm.parseNotes.map((note) => noteText(note, t)).join(" ")}</p>
      ) : (
        <>
          <Chapters row={calm} t={t} />
          <span className={styles.figure}>
            <span>{t("materials.list.chars")}</span>
            {formatCount(row.charCount)}
          </span>
        </>
      )}
      <time className={styles.figure} dateTime={row.ingestedAt}>
        {formatMoment(row.ingestedAt, locale, INGESTED_AT)}
      </time>
      <RowActions row={row} expanded={expanded} busy={busy} distill={distill} {...actions} t={t} />
    </article>
  );
}

/** The row as it was before it became busy: chapters would come and go while a text is ingested again. */
function useCalmRow(row: MaterialSummary, busy: boolean): MaterialSummary {
  // A ref and not state, because keeping the row must not cause another render.
  const calm = useRef<MaterialSummary>(undefined);
  // There is no dependency list, so this runs after every render and keeps the newest idle row.
  // Once busy it stops writing, which preserves the state from before. A row with 12 chapters that
  // drops to 0 during ingestion goes on showing 12 until busy ends.
  useEffect(() => {
    if (!busy) calm.current = row;
  });
  // A row that is first mounted while already busy has nothing kept yet and shows its current
  // state.
  return busy ? (calm.current ?? row) : row;
}

interface CellProps {
  /**
   * Quality is given the current row, Chapters the calm one.
   */
  row: MaterialSummary;
  t: Lookup;
}

/**
 * The warnings can stand side by side: a text that is both scanned and not UTF-8 gets two badges.
 * The "ok" badge appears only when none of the others does. A low-confidence status does not count
 * here, since Chapters reports it.
 */
function Quality({ row: { status, scanned, nonUtf8, parseNotes }, t }: CellProps) {
  const badges = (
    <div>
      {status === "failed" && <Badge tone="danger">{t("materials.quality.failed")}</Badge>}
      {scanned && <Badge tone="warning">{t("materials.quality.scanned")}</Badge>}
      {nonUtf8 && <Badge tone="warning">{t("materials.quality.nonUtf8")}</Badge>}
      {status !== "failed" && !scanned && !nonUtf8 && <Badge tone="settled">{t("materials.quality.ok")}</Badge>}
    </div>
  );
  // The row itself says why one could not be read.
  if (parseNotes.length === 0 || status === "failed") return badges;
  // Reached only with at least one note and a status other than failed. The notes are put one to a
  // line, which is what multiline is for.
  return (
    <Tooltip label={parseNotes.map((note) => noteText(note, t)).join("\n")} placement="top" multiline>
      {badges}
    </Tooltip>
  );
}

/** The badge says already that it was not read. */
const noteText = (note: string, t: Lookup): string => errorText(note.replace(/^摄取失败（[\w-]+）：/, ""), t);

function Chapters({ row: { status, chapterCount, chapterMethod, chapterConfidence }, t }: CellProps) {
  // A low-confidence status is doubtful whatever the method, but a low chapter confidence counts
  // only if some method was used. So method "none" with confidence "low" is not doubtful by
  // itself, and becomes so when the status is low-confidence too.
  const isDoubtful = status === "low-confidence" || (chapterConfidence === "low" && chapterMethod !== "none");
  const method = t(`materials.chapter.method.${chapterMethod}`);
  // With no method and no doubt there is no count worth showing, so the name of the method stands
  // alone.
  if (chapterMethod === "none" && !isDoubtful) {
    return (
      <div>
        <Badge tone="settled">{method}</Badge>
      </div>
    );
  }
  // The count is shown either way. In case of doubt the warning with its hint takes the place of
  // method and confidence.
  return (
    <div>
      <Badge>{t("materials.chapter.count", { count: chapterCount })}</Badge>
      {isDoubtful ? (
        <Badge tone="warning" hint={t("materials.chapter.lowConfidenceHint")}>
          {t("materials.chapter.lowConfidenceBadge")}
        </Badge>
      ) : (
        <Badge tone="settled">{`${method}${t("common.dot")}${t(`materials.chapter.confidence.${chapterConfidence}`)}`}</Badge>
      )}
    </div>
  );
}

function RowActions({ row, expanded, busy, distill, t, ...actions }: MaterialRowProps & { t: Lookup }) {
  // Only pending and failed rule out distillation; a low-confidence material can still be
  // distilled. The tooltip of the button gives this reason, though not the other two for which it
  // may be disabled.
  const isReady = row.status !== "pending" && row.status !== "failed";
  // Stops a second start while one is waiting or running. Opening, revealing and editing the
  // provenance stay possible throughout, even on a busy row.
  const isUnderWay = distill?.state === "pending" || distill?.state === "running";
  return (
    <div className={styles.actions}>
      <IconButton icon="article" label={t("materials.action.openDerived")} onClick={actions.onOpenDerived} />
      <IconButton icon="folder_open" label={t("materials.action.revealDerived")} onClick={actions.onReveal} />
      <IconButton
        icon="edit_note"
        label={t("materials.action.editProvenance")}
        aria-pressed={expanded}
        onClick={actions.onToggleProvenance}
      />
      <IconButton
        icon="restart_alt"
        label={t("materials.action.reingest")}
        disabled={busy}
        onClick={actions.onReingest}
      />
      <IconButton
        icon="science"
        label={t("craft.distill.run")}
        tooltip={t(isReady ? "craft.distill.run" : "craft.distill.notDistillable")}
        disabled={busy || isUnderWay || !isReady}
        onClick={actions.onDistill}
      />
      <IconButton
        icon="delete"
        danger
        label={t("materials.action.delete")}
        disabled={busy}
        onClick={actions.onDelete}
      />
    </div>
  );
}

/*
 * Draws two editable lists of the outline, the turning points and the constraints, as rows that
 * can be typed in, dragged and removed. Neither list keeps rows of its own: each change builds a
 * new array for `setRows`, and the next drawing shows what comes back in `rows`. A turning point
 * that is not a fork also shows its scene, found in the scene graph by the order of the rows.
 * While the outline is locked, texts are read-only, and the type menu, dragging and removal are
 * off.
 */
import { Button } from "../kit/button";
import { Icon } from "../kit/icon";
import { IconButton } from "../kit/icon-button";
import { Select } from "../kit/select";
import { TextArea } from "../kit/text-area";
import { Tooltip } from "../kit/tooltip";
import type { Lookup } from "../locales/translate";
import { useI18n } from "../locales/use-i18n";
import { useAppStore } from "../store/use-app-store";
import styles from "./outline.module.css";
import { type AnchorScene, anchorScenesForTurningPoints } from "./phase-scenes";
import { useIsOutlineLocked } from "./polish";
import { useDragReorder } from "./reorder-by-drag";
import { type ConstraintRow, TURNING_POINT_TYPES, type TurningPointRow } from "./working-copy";

/**
 * A full `Record`, so a new kind of turning point does not compile until it has a label here.
 */
const TYPE_LABELS: Record<TurningPointRow["type"], string> = {
  "core-anchor": "outline.turningPointTypeCore",
  "secondary-anchor": "outline.turningPointTypeSecondary",
  "fork-point": "outline.turningPointTypeFork",
};

interface RowsProps<Item> {
  rows: readonly Item[];
  setRows: (rows: readonly Item[]) => void;
}

export function TurningPoints({ rows, setRows }: RowsProps<TurningPointRow>) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const sceneGraph = useAppStore((state) => state.creativeFields.scene_graph);
  const isLocked = useIsOutlineLocked();
  // `setRows` is called each time the dragged row passes another one, not just once at the drop.
  const dragRow = useDragReorder(rows, setRows, isLocked);
  // `anchors[position]` belongs to `rows[position]`, so the rows must not be filtered before this.
  // Forks keep an undefined entry. Since scenes are dealt out by count, a change to one row can
  // shift others: with core anchors a and b, removing the first of two core rows gives a to the
  // one that is left.
  const anchors = anchorScenesForTurningPoints(
    rows.map(({ type }) => type),
    sceneGraph,
  );
  const types = TURNING_POINT_TYPES.map((value) => ({ value, label: t(TYPE_LABELS[value]) }));

  return (
    <ul className={styles.rows}>
      {rows.map((row, position) => {
        // The patch is laid over the whole row, so `key` stays the same and the field keeps its
        // focus while the author types.
        const update = (patch: Partial<TurningPointRow>) => setRows(rows.with(position, { ...row, ...patch }));
        // The key must not be the position: rows change places in the middle of a drag, and React
        // has to move the dragged element, not rewrite it where it stands.
        return (
          <li key={row.key} {...dragRow(position)}>
            <Icon name="drag_indicator" small className={styles.grip} />
            <Select
              aria-label={t("outline.turningPointType")}
              className={styles.type}
              value={row.type}
              options={types}
              disabled={isLocked}
              onValueChange={(type) => update({ type })}
            />
            <TextArea
              rows={1}
              value={row.label}
              aria-label={t("outline.turningPointPlaceholder")}
              placeholder={t("outline.turningPointPlaceholder")}
              readOnly={isLocked}
              onValueChange={(label) => update({ label })}
            />
            <TextArea
              rows={1}
              value={row.description}
              aria-label={t("outline.turningPointDescriptionPlaceholder")}
              placeholder={t("outline.turningPointDescriptionPlaceholder")}
              readOnly={isLocked}
              onValueChange={(description) => update({ description })}
            />
            {row.type !== "fork-point" && <AnchorMark t={t} scene={anchors[position]} />}
            <RemoveButton t={t} isLocked={isLocked} onClick={() => setRows(rows.toSpliced(position, 1))} />
          </li>
        );
      })}
    </ul>
  );
}

/** The scene in which the turning point happens, or the way to where one can be chosen. */
function AnchorMark({ t, scene }: { t: Lookup; scene: AnchorScene | undefined }) {
  const { setActivePage, setFocusIssueTargets } = useAppStore.getState();
  // Happens when there are more rows of a kind than anchors: with one core anchor, the second core
  // row ends up here. The button opens the page without a target, as there is no scene to point
  // at.
  if (!scene) {
    return (
      <span className={styles.anchor}>
        {t("outline.tpUnanchored")}
        <Tooltip label={t("outline.tpGoTimelineTitle")} placement="top" multiline>
          <Button quiet small onClick={() => setActivePage("structure")}>
            {t("outline.tpGoTimeline")}
          </Button>
        </Tooltip>
      </span>
    );
  }
  const jumpToScene = () => {
    // Set before the page changes, so that the target is already in the store when the structure
    // page is drawn.
    setFocusIssueTargets([{ kind: "node", id: scene.id }]);
    setActivePage("structure");
  };
  return (
    <Tooltip label={t("outline.tpAnchorChipTitle", { id: scene.title ?? scene.id })} placement="top">
      <Button quiet small className={styles.anchor} onClick={jumpToScene}>
        {t("outline.tpAnchorChip", { id: scene.title ?? scene.id })}
      </Button>
    </Tooltip>
  );
}

/**
 * The order of these rows has no effect on what another row shows, unlike that of the turning
 * points.
 */
export function Constraints({ rows, setRows }: RowsProps<ConstraintRow>) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const isLocked = useIsOutlineLocked();
  const dragRow = useDragReorder(rows, setRows, isLocked);
  return (
    <ul className={styles.rows}>
      {rows.map((row, position) => (
        <li key={row.key} {...dragRow(position)}>
          <Icon name="drag_indicator" small className={styles.grip} />
          <TextArea
            rows={1}
            value={row.text}
            aria-label={t("outline.constraints")}
            placeholder={t("outline.constraintPlaceholder")}
            readOnly={isLocked}
            onValueChange={(text) => setRows(rows.with(position, { ...row, text }))}
          />
          <RemoveButton t={t} isLocked={isLocked} onClick={() => setRows(rows.toSpliced(position, 1))} />
        </li>
      ))}
    </ul>
  );
}

const RemoveButton = ({ t, isLocked, onClick }: { t: Lookup; isLocked: boolean; onClick: () => void }) => (
  <IconButton icon="close" label={t("overview.contractGenreTagsRemove")} disabled={isLocked} onClick={onClick} />
);

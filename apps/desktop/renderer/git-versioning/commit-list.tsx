/*
 * Draws the timeline of versions: a graph of branches beside the list, and below it the files that
 * the selected version changed. `computeGraph` turns the commits into columns and lines, and each
 * `GraphRow` draws its own share of them, looking at the row above to know which lines come in.
 * Selection and changed files live in the history store, so a click only calls `select` and the
 * rendering follows from the store. The hovered column and the version being restored are state of
 * the list itself.
 */
import { type ChangedFile, type CommitRecord, compareFileNames } from "@tessary/shared-contracts";
import { useMemo, useState } from "react";
import { type StoreApi, useStore } from "zustand";
import { Badge } from "../kit/badge";
import { IconButton } from "../kit/icon-button";
import { lineColour } from "../kit/line-colour";
import { useLinesInView } from "../kit/lines-in-view";
import type { Lookup } from "../locales/translate";
import { useMinuteHand } from "../shell/use-minute-hand";
import { baseName } from "../store/project/project-paths";
import { computeGraph, type GraphLine, type GraphNode } from "./commit-graph";
import { formatRelativeTime } from "./relative-time";
import styles from "./timeline-panel.module.css";
import type { VersionHistory } from "./version-history";
import { versionTitle } from "./version-title";

/** Pixels. */
const COL_WIDTH = 18;
const NODE_RADIUS = 6;
/**
 * The list item and its drawing both take this height, so that a line which leaves one row at the
 * bottom can meet its continuation at the top of the next.
 */
const ROW_HEIGHT = 52;

/**
 * Columns beyond these repeat the colours: column 5 takes colour 10 of the palette, column 6 takes
 * colour 0 again.
 */
const BRANCH_COLOURS = 6;
/** Every second colour of the palette: neighbours are told apart at a glance. */
const branchColour = (col: number): string => lineColour((col % BRANCH_COLOURS) * 2);

interface CommitListProps {
  t: Lookup;
  commits: readonly CommitRecord[];
  history: StoreApi<VersionHistory>;
  onRestore: (oid: string) => Promise<unknown>;
  onBranch: (oid: string) => void;
}

/** The versions of all branches, newest first, and below them what the selected one changed. */
export function CommitList({ t, commits, history, onRestore, onBranch }: CommitListProps) {
  useMinuteHand(commits.length > 0);
  const nodes = useMemo(() => computeGraph(commits), [commits]);
  // Wide enough for the rightmost version: with versions in columns 0 to 2 it is 3 * 18 + 8 = 62
  // pixels. The 0 given to `Math.max` keeps an empty list at one column instead of minus infinity.
  const graphWidth = (Math.max(0, ...nodes.map((node) => node.col)) + 1) * COL_WIDTH + 8;
  const selected = useStore(history, (state) => state.selected);
  const changedFiles = useStore(history, (state) => state.changedFiles);
  // Column 0 is a column like the others, so "nothing hovered" is undefined and has to be compared
  // as such: a test for a falsy value would never dim the rows beside the first branch.
  const [hoveredCol, setHoveredCol] = useState<number>();
  const [restored, setRestored] = useState<string>();

  return (
    <>
      <ol className={styles.commits}>
        {nodes.map((node, at) => {
          const { oid, message, tag, timestamp } = node.commit;
          return (
            <li
              key={oid}
              className={styles.commit}
              style={{ height: ROW_HEIGHT }}
              data-selected={oid === selected || undefined}
              data-dimmed={(hoveredCol !== undefined && hoveredCol !== node.col) || undefined}
              onPointerEnter={() => setHoveredCol(node.col)}
              onPointerLeave={() => setHoveredCol(undefined)}
            >
              <GraphRow node={node} above={nodes[at - 1]} width={graphWidth} />
              <button
                type="button"
                className={styles.message}
                aria-pressed={oid === selected}
                onClick={() => void history.getState().select(oid)}
              >
                <span>
                  {tag && <Badge>{tag}</Badge>}
                  {versionTitle(message, t)}
                </span>
                <small>{formatRelativeTime(timestamp, t)}</small>
              </button>
              <span className={styles.actions}>
                <IconButton
                  icon="settings_backup_restore"
                  label={t("timeline.restoreVersion")}
                  busy={oid === restored}
                  onClick={async () => {
                    // The button stays busy through the question to the author as well as the work
                    // itself. `restoreVersion` catches its own failures, so the state is also
                    // cleared after a refused or failed restore.
                    setRestored(oid);
                    await onRestore(oid);
                    setRestored(undefined);
                  }}
                />
                <IconButton icon="fork_right" label={t("timeline.createBranchFrom")} onClick={() => onBranch(oid)} />
              </span>
            </li>
          );
        })}
        {nodes.length === 0 && <li className={styles.status}>{t("timeline.noCommits")}</li>}
      </ol>
      {changedFiles.length > 0 && <ChangedFiles t={t} files={changedFiles} />}
    </>
  );
}

interface GraphRowProps {
  node: GraphNode;
  /** The newer neighbour: what leaves its row arrives in this one. */
  above: GraphNode | undefined;
  width: number;
}

function GraphRow({ node, above, width }: GraphRowProps) {
  // A branch that begins at this version arrives with a curve, and one that began above does not arrive at all.
  const forks = node.lines.filter(({ type }) => type === "fork").map(({ fromCol }) => fromCol);
  // The fork lines of the row above end in its commit, so their columns do not reach this row
  // unless another line of that row continues there. In the first row there is no row above, and
  // the set below stays empty.
  const passingAbove = above?.lines.filter(({ type }) => type !== "fork").map(({ fromCol }) => fromCol);
  // A column can be named twice above, once by its straight line and once by a merge curve that
  // joins it; the set keeps one path, and one React key, for each. Forks are taken out because
  // their curve already covers the way from the top edge to the commit.
  const arriving = [...new Set(passingAbove)].filter((col) => !forks.includes(col));
  // The column of a merged branch begins here, with its curve.
  const leaving = node.lines.filter(
    ({ type, fromCol }) => type !== "straight" || fromCol === node.col || arriving.includes(fromCol),
  );
  return (
    <svg className={styles.graph} width={width} height={ROW_HEIGHT} aria-hidden="true">
      {arriving.map((col) => (
        <path key={col} className={branchColour(col)} d={`M ${centreOf(col)} 0 V ${ROW_HEIGHT / 2}`} />
      ))}
      {leaving.map((line) => (
        <path key={`${line.type} ${line.fromCol}`} className={branchColour(line.fromCol)} d={pathOf(line)} />
      ))}
      <circle className={branchColour(node.col)} cx={centreOf(node.col)} cy={ROW_HEIGHT / 2} r={NODE_RADIUS} />
    </svg>
  );
}

const centreOf = (col: number): number => col * COL_WIDTH + COL_WIDTH / 2;

/**
 * Straight lines cover only the lower half of the row, since `arriving` draws the upper one. In
 * column 1 that is "M 27 26 V 52". A fork from column 1 to column 0 is "M 27 0 C 27 26, 9 26, 9
 * 26"; a merge differs only in starting at 52, the bottom edge.
 */
function pathOf({ fromCol, toCol, type }: GraphLine): string {
  const [from, to, middle] = [centreOf(fromCol), centreOf(toCol), ROW_HEIGHT / 2];
  if (type === "straight") return `M ${from} ${middle} V ${ROW_HEIGHT}`;
  return `M ${from} ${type === "fork" ? 0 : ROW_HEIGHT} C ${from} ${middle}, ${to} ${middle}, ${to} ${middle}`;
}

/** A folder is listed before what has changed in it. */
const isFile = ({ filepath }: ChangedFile, at: number, all: readonly ChangedFile[]) =>
  !all[at + 1]?.filepath.startsWith(`${filepath}/`);

/**
 * Given to the hook and to each item alike: the two must agree, or the slice and the padding would
 * no longer fit the rows that are drawn.
 */
const CHANGE_HEIGHT = 26;

/** The first version of a long work has thousands of them: only those in view are drawn. */
function ChangedFiles({ t, files }: { t: Lookup; files: readonly ChangedFile[] }) {
  // The filter must run before the sort, because `isFile` compares each entry with the one after
  // it in the order received: "part" followed by "part/001.md" is dropped as a folder. It also
  // makes a new array, so the sort leaves the one in the store untouched.
  const changes = useMemo(
    () => files.filter(isFile).sort((one, other) => compareFileNames(one.filepath, other.filepath)),
    [files],
  );
  const { list, first, end, paddingBlock } = useLinesInView(changes.length, CHANGE_HEIGHT);
  return (
    <section className={styles.changes}>
      <h3>{t("timeline.changedFiles")}</h3>
      <ul ref={list} style={{ paddingBlock }}>
        {changes.slice(first, end).map(({ filepath, status }) => (
          <li key={filepath} style={{ height: CHANGE_HEIGHT }} data-status={status}>
            <b>{t(`timeline.fileStatus.${status}`)}</b>
            <span className={styles.name}>{baseName(filepath)}</span>
          </li>
        ))}
      </ul>
    </section>
  );
}

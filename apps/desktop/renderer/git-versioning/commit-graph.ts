import type { CommitRecord } from "@tessary/shared-contracts";

export interface GraphLine {
  fromCol: number;
  toCol: number;
  /** "merge" leads from the bottom of the row into the commit, "fork" from its top: a branch begins at this commit. */
  type: "straight" | "merge" | "fork";
}

export interface GraphNode {
  commit: CommitRecord;
  /** From 0. */
  col: number;
  /** What passes through the commit's row, or begins there. */
  lines: GraphLine[];
}

/** Gives each version its column, newest first. A branch stays in its column for as long as it has versions. */
export function computeGraph(commits: readonly CommitRecord[]): GraphNode[] {
  /** The commit that each column waits for; empty columns are used again. */
  const columns: (string | undefined)[] = [];
  const columnFor = (oid: string): number => {
    const waiting = columns.indexOf(oid);
    if (waiting >= 0) return waiting;
    const empty = columns.indexOf(undefined);
    const free = empty >= 0 ? empty : columns.length;
    columns[free] = oid;
    return free;
  };

  return commits.map((commit) => {
    const [first, ...merged] = commit.parents;
    const col = columnFor(commit.oid);
    const forks = [...columns.keys()].filter((other) => other !== col && columns[other] === commit.oid);
    for (const fork of forks) columns[fork] = undefined;
    columns[col] = first;
    const lines: GraphLine[] = forks.map((fork) => ({ fromCol: fork, toCol: col, type: "fork" }));
    if (first !== undefined) lines.push(straight(col));
    for (const parent of merged) lines.push({ fromCol: columnFor(parent), toCol: col, type: "merge" });
    for (const [other, oid] of columns.entries()) {
      if (other !== col && oid !== undefined) lines.push(straight(other));
    }
    return { commit, col, lines };
  });
}

const straight = (col: number): GraphLine => ({ fromCol: col, toCol: col, type: "straight" });

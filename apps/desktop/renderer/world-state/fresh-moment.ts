import type { WorldAnchorRow } from "@tessary/shared-contracts";
import { useState } from "react";

type Anchors = readonly Pick<WorldAnchorRow, "t">[];

/** The newest moment that `now` has over `before`. The first ones to be seen are not news. */
export function freshMoment(before: Anchors, now: Anchors): number | null {
  if (before.length === 0) return null;
  const known = new Set(before.map(({ t }) => t));
  return now.reduce<number | null>((fresh, { t }) => (known.has(t) || (fresh ?? t) > t ? fresh : t), null);
}

/** The moment that the last refresh of the open project has brought. */
export function useFreshMoment(anchors: Anchors, projectPath: string): number | null {
  const [seen, setSeen] = useState<{ anchors: Anchors; projectPath: string; freshT: number | null }>(() => ({
    anchors,
    projectPath,
    freshT: null,
  }));
  if (seen.anchors === anchors && seen.projectPath === projectPath) return seen.freshT;
  const freshT = seen.projectPath === projectPath ? freshMoment(seen.anchors, anchors) : null;
  setSeen({ anchors, projectPath, freshT });
  return freshT;
}

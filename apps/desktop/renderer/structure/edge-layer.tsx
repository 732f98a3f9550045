/*
 * Draws the edges between scenes as one SVG, in one of two ways. Close up, each edge has its own
 * path, with an arrowhead if it is causal and a gradient if its ends differ in colour. From afar,
 * edges that share type and line are joined into a single path of one colour. Issue badges are
 * drawn in both cases and come last, so that they lie over the lines.
 */
import type { SceneGraphIssue } from "@tessary/shared-contracts";
import { memo } from "react";
import { composeBadgeTitle, summarizeIssues } from "../agent-panel/patch-review/structure-issues";
import { classNames } from "../kit/class-names";
import { lineColour } from "../kit/line-colour";
import { useI18n } from "../locales/use-i18n";
import { useAppStore } from "../store/use-app-store";
import styles from "./edge-layer.module.css";
import {
  assocGradientId,
  buildEdgeArrowhead,
  buildEdgePath,
  edgeMidpoint,
  isSelfLoop,
  type ResolvedEdge,
  resolveToHue,
} from "./edge-paths";
import type { Point } from "./grid-geometry";

interface EdgeLayerProps {
  edges: readonly ResolvedEdge[];
  width: number;
  height: number;
  /** By edge id. */
  issues: ReadonlyMap<string, readonly SceneGraphIssue[]>;
  /** From afar: one element for all edges that look alike. */
  isPicture: boolean;
}

/** What leads to what, drawn beneath the cards. */
export const EdgeLayer = memo(function EdgeLayer({ edges, width, height, issues, isPicture }: EdgeLayerProps) {
  const drawnAlone = isPicture ? [] : edges;
  return (
    <svg
      className={styles.layer}
      width={width}
      height={height}
      viewBox={`0 0 ${width} ${height}`}
      aria-hidden="true"
      data-over-picture={isPicture}
    >
      <defs>
        {drawnAlone.map((edge, place) => {
          // An edge of one colour needs no gradient. `Edge` makes the same comparison before it
          // refers to one, so the two have to change together.
          const toHue = resolveToHue(edge);
          if (toHue === edge.hueIndex) return null;
          // Edge ids may repeat, so the place keeps the ids apart. It has to be the place in the
          // same list that `Edge` is given below, or the reference finds no gradient.
          const id = assocGradientId(edge.edgeId, place);
          const { from, to } = edge;
          // In the coordinates of the layer, not of the path's own box: a level edge has a box
          // without height, and a gradient relative to that would not be painted.
          return (
            <linearGradient key={id} id={id} gradientUnits="userSpaceOnUse" x1={from.x} y1={from.y} x2={to.x} y2={to.y}>
              <stop offset="0" className={lineColour(edge.hueIndex)} />
              <stop offset="1" className={lineColour(toHue)} />
            </linearGradient>
          );
        })}
      </defs>
      {isPicture && <EdgesByLine edges={edges} />}
      {drawnAlone.map((edge, place) => (
        <Edge key={assocGradientId(edge.edgeId, place)} edge={edge} place={place} />
      ))}
      {edges.map(({ edgeId, from, to }, place) => {
        const found = issues.get(edgeId);
        return (
          found && (
            <EdgeBadge
              key={assocGradientId(edgeId, place)}
              at={edgeMidpoint(from, to)}
              issues={found}
              edgeId={edgeId}
            />
          )
        );
      })}
    </svg>
  );
});

function EdgesByLine({ edges }: Pick<EdgeLayerProps, "edges">) {
  const paths = new Map<string, { edge: ResolvedEdge; path: string }>();
  for (const edge of edges) {
    const key = `${edge.type} ${edge.lineId}`;
    // Each piece begins with its own "M", so joined pieces stay separate curves. The last edge of
    // a group gives the colour for all of it.
    paths.set(key, { edge, path: (paths.get(key)?.path ?? "") + buildEdgePath(edge.from, edge.to) });
  }
  return [...paths].map(([key, { edge, path }]) => (
    <path
      key={key}
      className={classNames(styles.edge, lineColour(edge.hueIndex))}
      d={path}
      data-edge-type={edge.type}
      data-line-id={edge.lineId}
    />
  ));
}

/**
 * A causal edge that loops gets no arrowhead, because `to` is then the centre of its arc and not
 * the end of a line.
 */
function Edge({ edge, place }: { edge: ResolvedEdge; place: number }) {
  const { edgeId, type, lineId, hueIndex, from, to } = edge;
  // Undefined leaves the colour to the class; a gradient, as an inline style, overrides it.
  const gradient = resolveToHue(edge) === hueIndex ? undefined : `url(#${assocGradientId(edgeId, place)})`;
  const hue = lineColour(hueIndex);
  return (
    <>
      <path
        className={classNames(styles.edge, "narrative-edge", `narrative-edge--${type.toLowerCase()}`, hue)}
        d={buildEdgePath(from, to)}
        style={{ stroke: gradient }}
        data-edge-id={edgeId}
        data-edge-type={type}
        data-line-id={lineId}
      />
      {type === "CAUSAL" && !isSelfLoop(from, to) && (
        <path
          className={classNames(styles.arrow, hue)}
          d={buildEdgeArrowhead(to)}
          style={{ fill: gradient }}
          data-line-id={lineId}
        />
      )}
    </>
  );
}

interface EdgeBadgeProps {
  at: Point;
  issues: readonly SceneGraphIssue[];
  edgeId: string;
}

/**
 * Halfway along an edge its two equal bends cancel out, so the midpoint of its ends, given as
 * `at`, lies on the curve.
 */
export function EdgeBadge({ at, issues, edgeId }: EdgeBadgeProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const { worst, count } = summarizeIssues(issues);
  if (!worst) return null;
  return (
    <g className={styles.badge} data-severity={worst} data-edge-badge={edgeId}>
      <title>{composeBadgeTitle(issues, t)}</title>
      <circle cx={at.x} cy={at.y} r={9} />
      <text x={at.x} y={at.y}>
        {count}
      </text>
    </g>
  );
}

/*
 * Draws a curve from each linked scene card to its chip, in an SVG that lies over the canvas. The
 * hovered and the selected scene decide the candidates, whose elements are then looked up in the
 * DOM and measured, and the resulting links are kept in state and drawn. The lookup goes by class
 * name and data attributes, so these must agree with what the cards and chips render.
 */
import { useCallback, useMemo, useRef, useState } from "react";
import { classNames } from "../kit/class-names";
import { keepUnchanged } from "../store/creative-fields/keep-unchanged";
import { useAppStore } from "../store/use-app-store";
import styles from "./association-layer.module.css";
import {
  type AssocCandidate,
  type AssocLink,
  assocCandidates,
  buildAssocPath,
  classifyAssoc,
} from "./association-links";
import type { Point } from "./grid-geometry";
import { lineHueClass } from "./line-colour";
import { useDomMeasure, useSettledZoom } from "./measure-grid";
import { type SceneInstance, useNodeHoverKey } from "./node-hover";
import { chipsByScene, chipsOf, useEpisodes, useOutlinePhases, useSceneGraph, volumesOf } from "./stored-structure";

const END_GAP = 2;
const DOT_RADIUS = 3;

/** Ties the cards of a scene to its chips, while it is hovered or selected. Lies over the whole canvas. */
export function AssocLayer() {
  const selectedNodeId = useAppStore((state) => state.selectedNodeId);
  const zoom = useSettledZoom();
  const hovered = useNodeHoverKey();
  const graph = useSceneGraph();
  const episodes = useEpisodes();
  const phases = useOutlinePhases();
  const candidates = useMemo(() => {
    // With nothing hovered or selected the chips are not worked out at all, and the empty list
    // clears the links at the next measuring.
    if (!graph || !(hovered || selectedNodeId)) return [];
    return assocCandidates(
      chipsByScene(chipsOf(graph, episodes)),
      volumesOf(episodes, phases),
      hovered,
      selectedNodeId,
    );
  }, [graph, episodes, phases, hovered, selectedNodeId]);

  const layer = useRef<SVGSVGElement>(null);
  // The canvas is taken to be the direct parent of this SVG, so wrapping the layer in another
  // element would change both the origin and the search for cards.
  const getCanvas = useCallback(() => layer.current?.parentElement, []);
  const getPage = useCallback(() => layer.current?.closest(".structure-page"), []);
  const [links, setLinks] = useState<readonly AssocLink[]>([]);
  const measure = useCallback(() => {
    const canvas = getCanvas();
    const measured = canvas ? candidates.flatMap((candidate) => measuredLink(canvas, zoom, candidate)) : [];
    setLinks((known) => keepUnchanged(known, measured) as readonly AssocLink[]);
  }, [candidates, zoom, getCanvas]);
  useDomMeasure(measure, getCanvas, getPage);

  return (
    <svg ref={layer} className={styles.layer} aria-hidden="true">
      {links.map((link) => (
        <g
          key={`${link.nodeId}|${link.lineId}`}
          className={classNames(styles.link, lineHueClass(link.lineId))}
          data-kind={classifyAssoc(link, selectedNodeId)}
          data-reordered={link.reordered}
          data-line-id={link.lineId}
          data-assoc-node={link.nodeId}
        >
          <path d={buildAssocPath(link.from, link.to)} />
          <circle cx={link.from.x} cy={link.from.y} r={DOT_RADIUS} />
          <circle cx={link.to.x} cy={link.to.y} r={DOT_RADIUS} />
        </g>
      ))}
    </svg>
  );
}

/**
 * Gives a list of one or none, so that flatMap drops a candidate whose card or chip is not in the
 * DOM.
 */
function measuredLink(canvas: Element, zoom: number, candidate: AssocCandidate): AssocLink[] {
  const card = rectOf(canvas, "scene-card", candidate);
  const chip = rectOf(canvas, "workbench-chip", candidate);
  if (!card || !chip) return [];
  const origin = canvas.getBoundingClientRect();
  // Rects come in window pixels with the zoom applied; the division brings them back to the
  // canvas's own units. With the canvas at left 100, a card at left 300 and 80 wide, and zoom 2, x
  // is (300 + 40 - 100) / 2 = 120.
  const onCanvas = (rect: DOMRect, y: number): Point => ({
    x: (rect.left + rect.width / 2 - origin.left) / zoom,
    y: (y - origin.top) / zoom,
  });
  const [from, to] = [onCanvas(card, card.bottom), onCanvas(chip, chip.top)];
  // The gap is added after the division, so it scales with the canvas: a card ending at 50 starts
  // its curve at 52, and a chip beginning at 200 ends it at 198.
  return [{ ...candidate, from: { x: from.x, y: from.y + END_GAP }, to: { x: to.x, y: to.y - END_GAP } }];
}

function rectOf(canvas: Element, kind: string, { nodeId, lineId }: SceneInstance): DOMRect | undefined {
  // Both ids are needed, since one scene can have cards on several lines. The escaping keeps a
  // quote in an id from breaking the selector.
  const selector = `.${kind}[data-node-id="${CSS.escape(nodeId)}"][data-line-id="${CSS.escape(lineId)}"]`;
  return canvas.querySelector(selector)?.getBoundingClientRect();
}

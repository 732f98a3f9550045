import { lineDisplacementSchema, lineTopologyRoleSchema, type SceneNodeRole } from "@tessary/shared-contracts";
import type { StructureOverlayToggles } from "../store/scene-graph/structure-slice";

type OverlayKey = keyof StructureOverlayToggles;

/** In the order of their boxes, which are labelled `structure.overlay.<key>`. */
export const OVERLAY_KEYS = ["validation", "displacement", "visibility"] as const satisfies OverlayKey[];

/** These draw a curve, and have nothing to draw before it has been planned. */
export const CURVE_OVERLAY_KEYS = ["emotion", "pacing"] as const satisfies OverlayKey[];

/** In the order of menus. */
export const SCENE_ROLES = [
  "normal",
  "core-anchor",
  "secondary-anchor",
  "fork-point",
] as const satisfies SceneNodeRole[];

export const ROLE_GLYPH: Readonly<Record<SceneNodeRole, string>> = {
  normal: "●",
  "core-anchor": "★",
  "secondary-anchor": "◇",
  "fork-point": "◆",
};

export const ROLE_LABEL_KEYS: Readonly<Record<SceneNodeRole, string>> = {
  normal: "structure.role.normal",
  "core-anchor": "structure.role.coreAnchor",
  "secondary-anchor": "structure.role.secondaryAnchor",
  "fork-point": "structure.role.forkPoint",
};

/** Labelled `structure.lineTopology.<role>`, in the order of menus. */
export const LINE_TOPOLOGY_ROLES = lineTopologyRoleSchema.options;

/** Labelled `structure.lineDisplacement.<displacement>`, in the order of menus. */
export const LINE_DISPLACEMENTS = lineDisplacementSchema.options;

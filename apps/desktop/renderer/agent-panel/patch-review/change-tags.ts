/*
 * Gives each kind of change its translation key and badge tone. The labels are keys and still have
 * to go through `t`.
 */
import type { BadgeTone } from "../../kit/badge";
import type { ChangeKind } from "./outline-diff";

export const TAGS: Record<ChangeKind, { label: string; tone: BadgeTone }> = {
  added: { label: "creative.patch.outlineDiff.addedTag", tone: "success" },
  removed: { label: "creative.patch.outlineDiff.removedTag", tone: "danger" },
  changed: { label: "creative.patch.outlineDiff.rewriteTag", tone: "work" },
};

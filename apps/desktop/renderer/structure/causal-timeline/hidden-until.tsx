/*
 * Opens a small text field at a point in the window and stores the answer as the line's
 * "hidden-until" target. The author reads and types scene titles while the graph holds ids, so
 * nameOfTarget translates on opening and targetNamed on Enter.
 */
import { isFilledText, recordOf } from "@tessary/shared-contracts";
import { useState } from "react";
import { createPortal } from "react-dom";
import { Field } from "../../kit/field";
import { TextInput } from "../../kit/text-input";
import { useI18n } from "../../locales/use-i18n";
import { onEnter } from "../../shell/keys";
import { useAppStore } from "../../store/use-app-store";
import { clampContextMenuPosition, MenuBackdrop } from "../context-menu";
import { applyActions, readEditableGraph } from "../scene-graph-edit";
import styles from "./timeline-panel.module.css";

interface HiddenUntilInputProps {
  lineId: string;
  /** In the window. */
  x: number;
  y: number;
  onClose: () => void;
}

const WIDTH = 240;
const HEIGHT_ESTIMATE = 88;

/** Asks from which point on the reader knows of a line. Only Enter takes the answer. */
export function HiddenUntilInput({ lineId, x, y, onClose }: HiddenUntilInputProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  // Read once when the field opens, so later edits to the graph do not shift what the answer is
  // compared with.
  const [known] = useState(() => nameOfTarget(lineId));
  const [text, setText] = useState(known);
  const commit = () => {
    const name = text.trim();
    const visibility = { status: "hidden-until", target: targetNamed(name) } as const;
    // An empty or unchanged name writes nothing, but the field closes all the same. Rewriting an
    // unchanged title could replace a stored id by plain text, if two scenes share that title.
    if (name && name !== known) applyActions([{ op: "update_line", line: { id: lineId, visibility } }]);
    onClose();
  };
  // The height is an estimate because the position is needed before the field is in the DOM.
  const position = clampContextMenuPosition(x, y, WIDTH, HEIGHT_ESTIMATE, innerWidth, innerHeight);
  return createPortal(
    <>
      <MenuBackdrop onClose={onClose} />
      <div className={styles.hiddenUntil} style={{ ...position, width: WIDTH }}>
        <Field label={t("structure.ctx.visibilityTargetLabel")}>
          <TextInput
            ref={takeFocus}
            value={text}
            onValueChange={setText}
            placeholder={t("structure.ctx.visibilityTargetPlaceholder")}
            onKeyDown={onEnter(commit)}
          />
        </Field>
      </div>
    </>,
    document.body,
  );
}

/** The point can be a scene, which the author knows by its title, or anything that happens. */
function nameOfTarget(lineId: string): string {
  const graph = readEditableGraph();
  const { status, target } = recordOf(graph?.lines.find(({ id }) => id === lineId)?.visibility) ?? {};
  if (status !== "hidden-until" || !isFilledText(target)) return "";
  // A scene without a title shows its id, and a target that is no scene shows its own text.
  return graph?.nodes.find(({ id }) => id === target)?.title || target;
}

function targetNamed(name: string): string {
  // Taking two matches is enough to tell a unique title from an ambiguous one. Exactly one match
  // gives the scene's id; none, or two and more, keep the typed text.
  const [scene, another] = readEditableGraph()?.nodes.filter(({ title }) => title === name) ?? [];
  return scene && !another ? scene.id : name;
}

/**
 * Defined outside the component so that React sees the same ref on each render and calls it only
 * when the field comes and goes.
 */
const takeFocus = (field: HTMLInputElement | null) => field?.focus();

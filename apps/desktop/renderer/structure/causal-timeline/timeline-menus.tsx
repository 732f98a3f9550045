/*
 * Keeps the one menu that is open and the one pending question about deleting, and hands out
 * openers for the grid. An opener stores what was clicked and where; OpenedMenu then builds the
 * entries from the current graph at each render, so they follow changes made meanwhile. A pick can
 * swap the line menu for the hidden-until input at the same spot, or set the delete target, whose
 * question is state of its own and outlives the menu.
 */
import { type MouseEvent, useCallback, useEffect, useState } from "react";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import { columnMenuItems } from "../column-menu";
import { TimelineContextMenu } from "../context-menu";
import { usePageLayout, useSceneGraph } from "../stored-structure";
import { DeleteQuestion, type DeleteTarget } from "./delete-question";
import { HiddenUntilInput } from "./hidden-until";
import { lineMenuItems, sceneMenuItems } from "./menu-items";

/** What was opened at the pointer, and where in the window. */
type OpenMenu = { x: number; y: number } & (
  | { kind: "scene"; nodeId: string }
  | { kind: "line" | "hidden-until"; lineId: string }
  | { kind: "column"; colValue: number }
);

/**
 * What an opener passes on: an open menu without its place, which menuAt fills in from the event.
 */
type Menu = Parameters<typeof menuAt>[0];

/** The menus of the causal half: the openers, and what is to be drawn. */
export function useTimelineMenus() {
  const [menu, setMenu] = useState<OpenMenu>();
  const [deleteTarget, setDeleteTarget] = useState<DeleteTarget>();
  const open = useCallback((thing: Menu, event: MouseEvent) => {
    event.preventDefault();
    // The grid around the cells has a context-menu handler of its own. If the event went on to it,
    // the column menu would replace the one just opened.
    event.stopPropagation();
    setMenu(menuAt(thing, event));
  }, []);
  return {
    openSceneMenu: useCallback((nodeId: string, event: MouseEvent) => open({ kind: "scene", nodeId }, event), [open]),
    openLineMenu: useCallback((lineId: string, event: MouseEvent) => open({ kind: "line", lineId }, event), [open]),
    openColumnMenu: useCallback(
      (colValue: number, event: MouseEvent) => open({ kind: "column", colValue }, event),
      [open],
    ),
    opened: (
      <>
        {menu?.kind === "hidden-until" ? (
          <HiddenUntilInput {...menu} onClose={() => setMenu(undefined)} />
        ) : (
          menu && <OpenedMenu menu={menu} setMenu={setMenu} setDeleteTarget={setDeleteTarget} />
        )}
        <DeleteQuestion target={deleteTarget} onClose={() => setDeleteTarget(undefined)} />
      </>
    ),
  };
}

/**
 * The condition holds for every type, but it makes Omit apply to each member of the union
 * separately. A plain Omit on the union would keep only the keys shared by all members, and
 * nodeId, lineId and colValue would be lost.
 */
type WithoutPlace<Thing> = Thing extends unknown ? Omit<Thing, "x" | "y"> : never;

const menuAt = (thing: WithoutPlace<OpenMenu>, { clientX: x, clientY: y }: MouseEvent): OpenMenu => ({
  ...thing,
  x,
  y,
});

interface OpenedMenuProps {
  menu: OpenMenu;
  setMenu: (menu: OpenMenu | undefined) => void;
  setDeleteTarget: (target: DeleteTarget) => void;
}

function OpenedMenu({ menu, setMenu, setDeleteTarget }: OpenedMenuProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const graph = useSceneGraph();
  const { cols } = usePageLayout();
  const { x, y } = menu;

  const itemsOf = () => {
    if (!graph) return [];
    if (menu.kind === "scene") {
      const { nodeId: id } = menu;
      return sceneMenuItems(graph, id, t, () => setDeleteTarget({ kind: "scene", id }));
    }
    if (menu.kind === "column") {
      // The column under the pointer need not be among the built ones, and columnMenuItems is told
      // which case it is.
      const isBuilt = cols.some(({ index }) => index === menu.colValue);
      return columnMenuItems(menu.colValue, isBuilt, t);
    }
    const { lineId } = menu;
    const askForTarget = () => setMenu({ kind: "hidden-until", lineId, x, y });
    return lineMenuItems(graph, lineId, t, askForTarget, () => setDeleteTarget({ kind: "line", id: lineId }));
  };
  const items = itemsOf();
  const isGone = items.length === 0;
  // No entries means there is nothing left to act on, for instance because the scene was deleted
  // while its menu was open. The state belongs to the parent, so it is cleared in an effect and
  // not during render; until then nothing is drawn.
  useEffect(() => {
    if (isGone) setMenu(undefined);
  }, [isGone, setMenu]);
  if (isGone) return null;
  return (
    <TimelineContextMenu
      x={x}
      y={y}
      items={items}
      onClose={() => setMenu(undefined)}
      ariaLabel={t("structure.ctx.menuLabel")}
    />
  );
}

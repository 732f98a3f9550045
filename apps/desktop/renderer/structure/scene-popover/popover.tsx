/*
 * Decides which scene the form shows, and when and where it stands. The selected id in the store
 * is followed by a second id that may lag behind it, and the scene is looked up in the stored
 * graph by that second one. Clicks gathered by useSceneClicks leave an anchor, which becomes a
 * position; drags and page resizes then change that position. The close button, Escape and a scene
 * that has vanished all end in the same step, clearing the selection in the store.
 */
import {
  type MouseEvent,
  type RefObject,
  startTransition,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { classNames } from "../../kit/class-names";
import { useLayer } from "../../kit/layers";
import sheet from "../../kit/popover.module.css";
import { useI18n } from "../../locales/use-i18n";
import { isComposing } from "../../shell/keys";
import { useAppStore } from "../../store/use-app-store";
import { useStoredSceneGraph } from "../stored-structure";
import { type SceneClicks, useSceneClicks } from "./click-anchor";
import { SceneForm } from "./form";
import { clampDragPosition, type PopoverPlace, placePopover, resolvePopoverBounds } from "./place-popover";
import styles from "./popover.module.css";

const close = () => useAppStore.getState().setSelectedNodeId(null);

/** Everything about the selected scene, beside the place where it was clicked. */
export function SceneEditPopover() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const graph = useStoredSceneGraph();
  const selectedNodeId = useAppStore((state) => state.selectedNodeId);
  const shownNodeId = useShownNodeId();
  const scene = useMemo(() => graph?.nodes.find(({ id }) => id === shownNodeId), [graph, shownNodeId]);
  // The two ids must agree first. While the shown id lags, a missing scene may be the former one,
  // and closing then would throw away the new selection. A graph that has not loaded does not
  // count as a loss either.
  const isGone = graph !== undefined && selectedNodeId !== null && selectedNodeId === shownNodeId && !scene;
  useEffect(() => {
    if (isGone) close();
  }, [isGone]);

  const popover = useRef<HTMLElement>(null);
  const { clicks, count, claimProps } = useSceneClicks(popover);
  const { place, startDrag } = usePopoverPlace(popover, scene?.id, clicks, count);
  useEscape(scene !== undefined);
  if (!graph || !scene) return null;

  return (
    <section
      ref={popover}
      className={classNames(sheet.popover, styles.popover)}
      style={place ?? { left: 0, top: 0 }}
      aria-label={t("structure.drawer.title")}
      {...claimProps}
    >
      <SceneForm
        key={scene.id}
        scene={scene}
        graph={graph}
        onHeaderPress={startDrag}
        findCard={() => findCard(scene.id, clicks)}
        onClose={close}
      />
    </section>
  );
}

/** The form is long, so that it follows the selection in a drawing of its own; but not where its title is typed at once. */
function useShownNodeId(): string | null {
  const [shown, setShown] = useState(() => useAppStore.getState().selectedNodeId);
  useLayoutEffect(
    () =>
      useAppStore.subscribe(({ selectedNodeId, drawerTitleFocus }, before) => {
        // The subscription hears every change of the store, so those that leave the selection
        // alone end here.
        if (selectedNodeId === before.selectedNodeId) return;
        if (drawerTitleFocus) setShown(selectedNodeId);
        else startTransition(() => setShown(selectedNodeId));
      }),
    [],
  );
  return shown;
}

/** The card or chip of the scene, in the half where it was clicked if it is there. */
function findCard(sceneId: string, { region, opener }: SceneClicks): HTMLElement | null {
  // Ids are escaped because a quote or backslash in one would break the selector, and
  // querySelector throws on an invalid one.
  const marked = `[data-node-id="${CSS.escape(sceneId)}"]`;
  return (
    document.querySelector<HTMLElement>(`[data-skeleton="${region}"] ${marked}`) ??
    (opener?.dataset.nodeId === sceneId && opener.isConnected ? opener : document.querySelector<HTMLElement>(marked))
  );
}

function useEscape(isOpen: boolean) {
  const isForThis = useRef(useLayer(isOpen));
  useEffect(() => {
    if (!isOpen) return;
    // Fields, menus and lists keep their Escape from the window.
    const hearKey = (event: KeyboardEvent) => {
      if (event.key === "Escape" && !isComposing(event) && isForThis.current(event)) close();
    };
    window.addEventListener("keydown", hearKey);
    return () => window.removeEventListener("keydown", hearKey);
  }, [isOpen]);
}

/** It stays where it is until a click, a drag of its header or another size of the page moves it. */
function usePopoverPlace(
  popover: RefObject<HTMLElement | null>,
  sceneId: string | undefined,
  clicks: SceneClicks,
  clickCount: number,
) {
  const [place, setPlace] = useState<PopoverPlace>();
  // Tells the effect below whether this opening already has a place. As a ref it can be read and
  // set there without causing a render.
  const isPlaced = useRef(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each click may have left another anchor
  useLayoutEffect(() => {
    const { anchor } = clicks;
    const element = popover.current;
    // Nothing is shown, so the place is forgotten and the next opening is measured anew.
    if (sceneId === undefined || !element) {
      isPlaced.current = false;
      setPlace(undefined);
      return;
    }
    // An anchor without a scene id fits whichever scene is shown. If B is clicked while A is still
    // shown, the anchor of B is left alone in this run and taken in the next one, when B has
    // arrived.
    const taken = anchor && (anchor.sceneId ?? sceneId) === sceneId ? anchor : undefined;
    // The selection has changed without a click of its own, so the popover stays where it is.
    if (!taken && isPlaced.current) return;
    // An anchor serves once; left in place, it could pull the popover back at a later change of
    // scene.
    if (taken) clicks.anchor = undefined;
    const bounds = resolvePopoverBounds(pageOf(popover));
    // Without a click the upper left corner of the free page area stands in for the pointer.
    setPlace(placePopover(taken ?? { x: bounds.left, y: bounds.top }, naturalSize(element), bounds));
    isPlaced.current = true;
  }, [sceneId, clickCount]);

  const isShown = sceneId !== undefined;
  useEffect(() => {
    const page = pageOf(popover);
    if (!isShown || !page) return;
    // The window or a panel beside the page has taken another size. The first call only tells the present one.
    let isKnown = false;
    const observer = new ResizeObserver(() => {
      const width = popover.current?.offsetWidth ?? 0;
      // Keeps the present corner and moves it only as far as the new bounds demand. A popover
      // without a place stays without one.
      if (isKnown) setPlace((now) => now && clampDragPosition(now.left, now.top, width, resolvePopoverBounds(page)));
      isKnown = true;
    });
    observer.observe(page);
    return () => observer.disconnect();
  }, [popover, isShown]);

  const drag = useRef<AbortController>(undefined);
  useEffect(() => () => drag.current?.abort(), []);
  const startDrag = (event: MouseEvent) => {
    // A press on the title or a button belongs to that control; starting a drag there would take
    // away its focus or text selection.
    const isOnControl = (event.target as Element).closest("input, button, select, textarea");
    if (event.button !== 0 || isOnControl || !place) return;
    event.preventDefault();
    drag.current?.abort();
    drag.current = new AbortController();
    const { signal } = drag.current;
    // The distance from the corner to the pointer is kept throughout the drag: pressed at 500 with
    // left at 480 it is 20, so a pointer at 530 puts left at 510.
    const grip = { x: event.clientX - place.left, y: event.clientY - place.top };
    const follow = ({ clientX, clientY }: globalThis.MouseEvent) => {
      const page = pageOf(popover);
      const width = popover.current?.offsetWidth ?? 0;
      if (page) setPlace(clampDragPosition(clientX - grip.x, clientY - grip.y, width, resolvePopoverBounds(page)));
    };
    const stop = () => drag.current?.abort();
    // The four listeners share one signal, so a single abort removes them together, whichever way
    // the drag ends.
    document.addEventListener("mousemove", follow, { signal });
    document.addEventListener("mouseup", stop, { signal });
    document.documentElement.addEventListener("mouseleave", stop, { signal });
    window.addEventListener("blur", stop, { signal });
  };
  return { place, startDrag };
}

const pageOf = (popover: RefObject<HTMLElement | null>) => popover.current?.closest(".structure-page");

/** Without the limit that its last place has set. */
function naturalSize(element: HTMLElement) {
  // The limit is lifted, measured without and put back within one run, so nothing is painted in
  // between. React rewrites only style values that differ from its last render, so it would not
  // restore an unchanged one.
  const { maxHeight } = element.style;
  element.style.maxHeight = "none";
  const size = { width: element.offsetWidth, height: element.offsetHeight };
  element.style.maxHeight = maxHeight;
  return size;
}

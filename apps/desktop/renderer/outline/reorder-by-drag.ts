import { type DragEvent, type PointerEvent, useRef } from "react";

export interface DragHandlers {
  draggable: boolean;
  onPointerDown(event: PointerEvent<HTMLElement>): void;
  onDragStart(event: DragEvent): void;
  onDragOver(event: DragEvent): void;
  onDragEnd(): void;
}

/** Rows of one list that change places while one of them is dragged over the others. Answers what each row needs. */
export function useDragReorder<Item>(
  items: readonly Item[],
  setItems: (items: readonly Item[]) => void,
  isLocked: boolean,
): (position: number) => DragHandlers {
  const dragged = useRef<number | undefined>(undefined);
  /** A tall row is still under the pointer after it has made way, and must not come back. */
  const passed = useRef<Item | undefined>(undefined);

  return (position) => ({
    draggable: !isLocked,
    onPointerDown({ currentTarget, target }) {
      // In a field, the pointer selects text.
      currentTarget.draggable = !isLocked && !(target as Element).closest("input, textarea");
    },
    onDragStart(event) {
      // Also heard when selected text is dragged out of a field.
      if (event.target !== event.currentTarget) return;
      dragged.current = position;
      passed.current = undefined;
      event.dataTransfer.effectAllowed = "move";
      // Its head alone: to take a picture of a volume with all its episodes would hold up the window.
      const head = event.currentTarget.querySelector("header");
      if (!head) return;
      const { left, top, height } = head.getBoundingClientRect();
      event.dataTransfer.setDragImage(head, event.clientX - left, Math.min(event.clientY - top, height));
    },
    onDragOver(event) {
      const from = dragged.current;
      if (from === undefined) return;
      event.preventDefault();
      const under = items[position];
      const moved = items[from];
      if (position === from) passed.current = undefined;
      if (position === from || under === passed.current || moved === undefined) return;
      passed.current = under;
      dragged.current = position;
      setItems(items.toSpliced(from, 1).toSpliced(position, 0, moved));
    },
    onDragEnd() {
      dragged.current = undefined;
    },
  });
}

import {
  cloneElement,
  isValidElement,
  type PointerEventHandler,
  type ReactElement,
  type ReactNode,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { createPortal } from "react-dom";
import { classNames } from "./class-names";
import styles from "./tooltip.module.css";
import { calcPos, type Placement } from "./tooltip-position";

interface TooltipProps {
  label: ReactNode;
  placement?: Placement;
  /** Milliseconds between the pointer's arrival and the label. */
  delay?: number;
  /** Keeps the label's line breaks and wraps it. */
  multiline?: boolean;
  /** The one element that the label belongs to. */
  children: ReactNode;
}

interface Anchor {
  onPointerEnter?: PointerEventHandler;
  onPointerLeave?: PointerEventHandler;
  onPointerDown?: PointerEventHandler;
}

/** The hover label of the whole window. It answers to the pointer only: the anchor's own name serves the keyboard. */
export function Tooltip({ label, placement = "right", delay = 380, multiline = false, children }: TooltipProps) {
  /** Where the anchor stood when the label began to show. */
  const [anchorRect, setAnchorRect] = useState<DOMRect>();
  const [position, setPosition] = useState({ x: 0, y: 0 });
  const timer = useRef(0);
  const bubble = useRef<HTMLDivElement>(null);
  useEffect(() => () => window.clearTimeout(timer.current), []);
  // Before it is drawn: near the window's edge it would jump into place.
  useLayoutEffect(() => {
    const size = bubble.current?.getBoundingClientRect();
    if (anchorRect && size) setPosition(calcPos(anchorRect, placement, size.width, size.height));
  }, [anchorRect, placement]);

  const hide = () => {
    window.clearTimeout(timer.current);
    setAnchorRect(undefined);
  };

  if (!isValidElement(children)) return children;
  const anchor = children as ReactElement<Anchor>;

  return (
    <>
      {cloneElement(anchor, {
        onPointerEnter: (event) => {
          const element = event.currentTarget;
          window.clearTimeout(timer.current);
          timer.current = window.setTimeout(() => setAnchorRect(element.getBoundingClientRect()), delay);
          anchor.props.onPointerEnter?.(event);
        },
        onPointerLeave: (event) => {
          hide();
          anchor.props.onPointerLeave?.(event);
        },
        // A press has its answer elsewhere, perhaps under the label.
        onPointerDown: (event) => {
          hide();
          anchor.props.onPointerDown?.(event);
        },
      })}
      {anchorRect &&
        label &&
        createPortal(
          <div
            ref={bubble}
            role="tooltip"
            className={classNames(styles.tooltip, multiline && styles.multiline)}
            style={{ left: position.x, top: position.y }}
          >
            {label}
          </div>,
          document.body,
        )}
    </>
  );
}

/** Tests of pages without a browser lay nothing out, so nothing in them ever changes its size. */
class NoResizes implements ResizeObserver {
  observe = () => undefined;
  unobserve = () => undefined;
  disconnect = () => undefined;
}

globalThis.ResizeObserver ??= NoResizes;

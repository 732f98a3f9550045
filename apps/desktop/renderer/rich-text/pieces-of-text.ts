/** In characters. A little more than a screen, so that no key takes the caret past a whole piece. */
const PIECE_LENGTH = 2_000;
/** What a block weighs beside its characters. */
const BLOCK_LENGTH = 20;
/** For a guess, until a piece has been laid out. */
const CHARACTERS_PER_LINE = 36;
const PAUSE_MS = 500;

/**
 * Shows the blocks of a long text in boxes that the browser passes over while they are out of sight. The blocks stay where
 * they are, so that whoever reads or changes them knows nothing of it: the boxes lie in the shadow of `text`.
 *
 * The browser moves no caret into what it passes over, and loses the end of a selection that reaches into another box. So
 * whatever is selected lies in one box, with the pieces beside it, and this one is always laid out.
 */
export interface Pieces {
  /** Some blocks have changed, from the first of these numbers to the last. */
  follow(changed: readonly [number, number]): void;
  /** The author has selected something, from the first of these numbers to the last. */
  keepTogether(selected: readonly [number, number]): void;
  /** All at once. Otherwise it happens bit by bit. */
  layOutAll(): void;
  destroy(): void;
}

interface Box {
  element: HTMLElement;
  slot: HTMLSlotElement;
  shown: readonly ChildNode[];
}

interface Piece extends Box {
  blocks: readonly ChildNode[];
}

/** `isBusy` tells that nothing may move just now. */
export function createPieces(text: HTMLElement, isBusy: () => boolean): Pieces {
  // An editor that comes back to the page is made ready twice.
  const shadow = text.shadowRoot ?? text.attachShadow({ mode: "open", slotAssignment: "manual" });
  shadow.replaceChildren();
  const pieceOf = new WeakMap<ChildNode, Piece>();
  let pieces: Piece[] = [];
  const common = newBox("visible");
  /** The pieces that lie in the common box: from this one up to the second. */
  let together: readonly [Piece, Piece] | undefined;
  let wanted: readonly [Piece, Piece] | undefined;
  /** Their boxes have the height of another text, or a guessed one. */
  const unmeasured = new Set<Piece>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let look = "";

  function arrange() {
    const arranged = arrangeBlocks(text.firstChild, pieceOf);
    for (const piece of pieces) if (!arranged.has(piece)) unmeasured.delete(piece);
    pieces = [...arranged.keys()];
    const changed: Piece[] = [];
    for (const [piece, blocks] of arranged) {
      if (isSame(blocks, piece.blocks)) continue;
      if (piece.blocks.length === 0) piece.element.style.containIntrinsicBlockSize = `${guessLines(blocks)}lh`;
      piece.blocks = blocks;
      unmeasured.add(piece);
      changed.push(piece);
    }
    place();
    return changed;
  }

  /** The first and the last number of a run of pieces. Some of them may be gone by now. */
  function numbersOf(run: readonly [Piece, Piece] | undefined): [number, number] | undefined {
    const [first, last] = run ? [pieces.indexOf(run[0]), pieces.indexOf(run[1])] : [-1, -1];
    if (first < 0 && last < 0) return undefined;
    return [first < 0 ? last : first, last < 0 ? first : last];
  }

  function place() {
    const [first, last] = numbersOf(together) ?? [0, -1];
    const inCommon = pieces.slice(first, last + 1);
    const elements = pieces.map(({ element }) => element);
    elements.splice(first, inCommon.length, common.element);
    const stay = new Set<Node>(elements);
    for (const element of [...shadow.childNodes]) if (!stay.has(element)) element.remove();
    let next = shadow.firstChild;
    for (const element of elements) {
      if (element === next) next = next.nextSibling;
      else shadow.insertBefore(element, next);
    }
    for (const piece of inCommon) show(piece, []);
    show(
      common,
      inCommon.flatMap(({ blocks }) => blocks),
    );
    for (const [at, piece] of pieces.entries()) {
      if (at >= first && at <= last) continue;
      show(piece, piece.blocks);
      // There the keys for the text's two ends go.
      const isEnd = at === 0 || at === pieces.length - 1;
      piece.element.style.contentVisibility = isEnd ? "visible" : "auto";
    }
  }

  /** Puts these pieces into the common box, and no others. */
  function bringTogether(first: number, last: number) {
    const former = numbersOf(together);
    const [from, to] = [pieces[first], pieces[last]];
    if (!from || !to) return;
    if (former && former[0] === first && former[1] === last) return;
    if (!former || former[1] < first || former[0] > last) {
      // The box goes to another place, and not all that lies between.
      show(common, []);
      common.element.remove();
    }
    together = [from, to];
    place();
    if (!former) return;
    const left = pieces.slice(former[0], former[1] + 1).filter((piece) => unmeasured.has(piece) && !isTogether(piece));
    measure(left);
  }

  function isTogether(piece: Piece): boolean {
    const [first, last] = numbersOf(together) ?? [0, -1];
    const at = pieces.indexOf(piece);
    return at >= first && at <= last;
  }

  function measure(some: readonly Piece[]) {
    if (some.length === 0) return;
    const former = some.map(({ element }) => element.style.contentVisibility);
    // Before anything on the page is asked for its size: over a height that is too small the page would lose its place.
    for (const { element } of some) element.style.contentVisibility = "visible";
    const heights = some.map(({ element }) => element.getBoundingClientRect().height);
    // Out of the page nothing has a height. Its size changes when it comes back.
    const isOnPage = text.offsetWidth > 0;
    for (const [at, piece] of some.entries()) {
      piece.element.style.contentVisibility = former[at] ?? "";
      if (!isOnPage) continue;
      piece.element.style.containIntrinsicBlockSize = `${heights[at]}px`;
      unmeasured.delete(piece);
    }
  }

  /** One after the other, so that no key waits for it. */
  function tidyLater(pauseMs: number) {
    clearTimeout(timer);
    timer = setTimeout(() => {
      if (text.offsetWidth === 0) return;
      if (isBusy()) {
        tidyLater(PAUSE_MS);
        return;
      }
      const [now, then] = [numbersOf(together), numbersOf(wanted)];
      if (now && then && (now[0] < then[0] || now[1] > then[1])) {
        if (now[0] < then[0]) bringTogether(now[0] + 1, now[1]);
        else bringTogether(now[0], now[1] - 1);
        tidyLater(0);
        return;
      }
      const next = [...unmeasured].find((piece) => !isTogether(piece));
      if (!next) return;
      measure([next]);
      tidyLater(0);
    }, pauseMs);
  }

  const changes = new MutationObserver(() => void arrange());
  changes.observe(text, { childList: true });
  const size = new ResizeObserver(() => {
    const { width, font, lineHeight } = getComputedStyle(text);
    const former = look;
    look = [width, font, lineHeight].join();
    if (look === former) return;
    for (const piece of pieces) unmeasured.add(piece);
    tidyLater(former ? PAUSE_MS : 0);
  });
  size.observe(text);
  arrange();

  return {
    follow([first, last]) {
      const changed = new Set(changes.takeRecords().length > 0 ? arrange() : []);
      for (let at = first; at <= last; at++) {
        const block = text.childNodes[at];
        const piece = block && pieceOf.get(block);
        if (piece) changed.add(piece);
      }
      for (const piece of changed) unmeasured.add(piece);
      measure([...changed].filter((piece) => !isTogether(piece)));
    },

    keepTogether([from, to]) {
      const pieceAt = (at: number) => {
        const block = text.childNodes[at];
        return pieces.findIndex((piece) => block && piece === pieceOf.get(block));
      };
      const first = Math.max(0, pieceAt(from) - 1);
      const last = Math.min(pieces.length - 1, pieceAt(to) + 1);
      const [start, end] = [pieces[first], pieces[last]];
      if (!start || !end || isBusy()) return;
      wanted = [start, end];
      const now = numbersOf(together);
      if (!now || now[1] < first || now[0] > last) bringTogether(first, last);
      else if (now[0] > first || now[1] < last) bringTogether(Math.min(now[0], first), Math.max(now[1], last));
      const then = numbersOf(together);
      if (then && (then[0] < first || then[1] > last)) tidyLater(PAUSE_MS);
    },

    layOutAll: () => measure([...unmeasured].filter((piece) => !isTogether(piece))),

    destroy() {
      clearTimeout(timer);
      changes.disconnect();
      size.disconnect();
    },
  };
}

/** New blocks join the piece before them, so that little is laid out anew. */
function arrangeBlocks(first: ChildNode | null, pieceOf: WeakMap<ChildNode, Piece>): Map<Piece, readonly ChildNode[]> {
  const arranged = new Map<Piece, readonly ChildNode[]>();
  const openedBy = (block: ChildNode) => {
    const own = pieceOf.get(block);
    return own && !arranged.has(own) ? own : undefined;
  };
  let piece: Piece | undefined;
  let filling: ChildNode[] = [];
  let room = 0;
  for (let block = first; block; block = block.nextSibling) {
    const own = openedBy(block);
    if (own) {
      // Most pieces are as they were: to read their texts at each new paragraph would take longer than all else here.
      arranged.set(own, own.blocks);
      const next = behindSame(own.blocks, block);
      if (next === null) break;
      if (next && openedBy(next)) {
        block = own.blocks.at(-1) ?? block;
        continue;
      }
    }
    if (own || !piece || (room <= 0 && canPart(filling.at(-1), block))) {
      piece = own ?? { ...newBox("auto"), blocks: [] };
      filling = [];
      room = own ? 2 * PIECE_LENGTH : PIECE_LENGTH;
      arranged.set(piece, filling);
    }
    filling.push(block);
    room -= BLOCK_LENGTH + (block.textContent?.length ?? 0);
    pieceOf.set(block, piece);
  }
  return arranged;
}

/** What follows these blocks; undefined unless they still follow each other, from `first` on. */
function behindSame(blocks: readonly ChildNode[], first: ChildNode): ChildNode | null | undefined {
  let next: ChildNode | null = first;
  for (const block of blocks) {
    if (block !== next) return undefined;
    next = block.nextSibling;
  }
  return next;
}

/** Margins do not collapse over the edge of a piece. Paragraphs have none. */
const canPart = (former: ChildNode | undefined, next: ChildNode) => former?.nodeName === "P" || next.nodeName === "P";

function newBox(contentVisibility: "visible" | "auto"): Box {
  const element = document.createElement("div");
  const slot = document.createElement("slot");
  element.append(slot);
  Object.assign(element.style, {
    display: "flow-root",
    contentVisibility,
    // Room for the caret, which a box out of sight would cut off.
    marginInline: "-0.5rem",
    paddingInline: "0.5rem",
    // Otherwise a click beside the text puts the caret before or behind the whole box.
    webkitUserModify: "read-write",
  });
  return { element, slot, shown: [] };
}

function show(box: Box, blocks: readonly ChildNode[]) {
  if (isSame(blocks, box.shown)) return;
  box.shown = blocks;
  box.slot.assign(...(blocks as Element[]));
}

const isSame = (blocks: readonly ChildNode[], others: readonly ChildNode[]) =>
  blocks === others || (blocks.length === others.length && blocks.every((block, at) => block === others[at]));

const guessLines = (blocks: readonly ChildNode[]): number =>
  blocks.reduce(
    (lines, { textContent }) => lines + Math.ceil(((textContent?.length ?? 0) + 2) / CHARACTERS_PER_LINE),
    0,
  );

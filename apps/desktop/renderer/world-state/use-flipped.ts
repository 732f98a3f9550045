import { useState } from "react";

/** The things that were opened or closed by hand, by their ids. */
export function useFlipped(): { has: (id: string) => boolean; flip: (id: string) => void } {
  const [ids, setIds] = useState<ReadonlySet<string>>(() => new Set());
  const flip = (id: string) =>
    setIds((flipped) =>
      flipped.has(id) ? new Set([...flipped].filter((other) => other !== id)) : new Set([...flipped, id]),
    );
  return { has: (id) => ids.has(id), flip };
}

import { forwardEdges } from "./forward-edges";
import type { SceneGraph } from "./scene-records";

/** The forward edges of a graph, made ready for several searches. */
export interface ForwardNetwork {
  /** Everything that can be reached from `start`, itself included, through ids that `admits` lets pass. */
  reachableFrom(start: string, admits?: (id: string) => boolean): ReachedScenes;
  hasLoop(): boolean;
}

export interface ReachedScenes {
  has(id: string): boolean;
  /** Nearest first. */
  ids(): string[];
}

/**
 * Ids become numbers once: a graph is searched for each of its lines, and looking up every id at every step would take
 * most of the time. The edges that leave an id form a chain, `firstEdge` of the id and then `nextEdge` of each edge up
 * to -1, since a list for each scene would keep the garbage collector busy. "backwards" turns every edge round.
 */
export function forwardNetwork(graph: SceneGraph, direction: "forwards" | "backwards" = "forwards"): ForwardNetwork {
  const ids: string[] = [];
  const numbers = new Map<string, number>();
  const numberOf = (id: string) => {
    const known = numbers.get(id);
    if (known !== undefined) return known;
    numbers.set(id, ids.length);
    return ids.push(id) - 1;
  };

  const edges = forwardEdges(graph);
  const firstEdge: number[] = [];
  const nextEdge = new Int32Array(edges.length);
  const leadsTo = new Int32Array(edges.length);
  // The last edge comes first, so that each chain ends up in the order of the edges.
  edges.reverse().forEach(({ from, to }, edge) => {
    const source = numberOf(direction === "forwards" ? from : to);
    leadsTo[edge] = numberOf(direction === "forwards" ? to : from);
    nextEdge[edge] = firstEdge[source] ?? -1;
    firstEdge[source] = edge;
  });
  const eachSuccessor = (number: number, visit: (successor: number) => void) => {
    for (let edge = firstEdge[number] ?? -1; edge !== -1; edge = nextEdge[edge] ?? -1) visit(leadsTo[edge] ?? -1);
  };

  return {
    reachableFrom(start, admits) {
      const first = numberOf(start); // may be the first mention of `start`, so it comes before the sizes
      const reached = new Uint8Array(ids.length);
      const queue = new Int32Array(ids.length);
      let found = 0;
      const visit = (number: number) => {
        reached[number] = 1;
        queue[found++] = number;
      };
      visit(first);
      for (let place = 0; place < found; place++) {
        for (let edge = firstEdge[queue[place] ?? -1] ?? -1; edge !== -1; edge = nextEdge[edge] ?? -1) {
          const successor = leadsTo[edge] ?? -1;
          if (!reached[successor] && (!admits || admits(ids[successor] ?? ""))) visit(successor);
        }
      }
      return {
        has: (id) => reached[numbers.get(id) ?? -1] === 1,
        ids: () => Array.from(queue.subarray(0, found), (number) => ids[number] ?? ""),
      };
    },

    /** Takes away, again and again, what nothing leads to; only a loop is left over. */
    hasLoop() {
      const incoming = new Int32Array(ids.length);
      for (const target of leadsTo) incoming[target] = (incoming[target] ?? 0) + 1;
      const free = ids.flatMap((_, number) => (incoming[number] === 0 ? [number] : []));
      for (const number of free) {
        eachSuccessor(number, (successor) => {
          const left = (incoming[successor] ?? 0) - 1;
          incoming[successor] = left;
          if (left === 0) free.push(successor);
        });
      }
      return free.length < ids.length;
    },
  };
}

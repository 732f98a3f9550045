import type { JsonValue } from "../record-rules/json-value";
import { stableJsonStringify } from "./canonical-json";

interface ElementTexts {
  inOrder: string[];
  distinct: Set<string>;
}

/**
 * Adds to and removes from arrays used as sets. The canonical texts of the elements are kept beside each array, or
 * every append to a long collection would write all of it out again.
 */
export interface CollectionTexts {
  add(collection: JsonValue[], element: JsonValue): void;
  remove(collection: JsonValue[], element: JsonValue): void;
  /** To be called when an array has changed in any other way. */
  forget(collection: JsonValue[]): void;
}

export function createCollectionTexts(): CollectionTexts {
  const known = new WeakMap<JsonValue[], ElementTexts>();

  function textsOf(collection: JsonValue[]): ElementTexts {
    const present = known.get(collection);
    if (present) return present;
    const inOrder = collection.map((element) => stableJsonStringify(element));
    const texts = { inOrder, distinct: new Set(inOrder) };
    known.set(collection, texts);
    return texts;
  }

  return {
    add(collection, element) {
      const text = stableJsonStringify(element);
      const { inOrder, distinct } = textsOf(collection);
      if (distinct.has(text)) return;
      distinct.add(text);
      inOrder.push(text);
      collection.push(element);
    },
    remove(collection, element) {
      const text = stableJsonStringify(element);
      const { inOrder, distinct } = textsOf(collection);
      if (!distinct.delete(text)) return;
      for (let place = inOrder.lastIndexOf(text); place !== -1; place = inOrder.lastIndexOf(text)) {
        inOrder.splice(place, 1);
        collection.splice(place, 1);
      }
    },
    forget: (collection) => known.delete(collection),
  };
}

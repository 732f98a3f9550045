import type { JsonValue } from "../record-rules/json-value";
import { isRecord } from "../text/record";

// Paths come from the replies of models. Only own members are ever seen or touched, so that "__proto__" and
// "constructor" are names like any other.

type JsonObject = Record<string, JsonValue>;
type Container = JsonObject | JsonValue[];

/** The segments of a JSON Pointer; none for the empty text, which means the whole value. Null when it is not one. */
export function parsePointer(pointer: string): string[] | null {
  if (pointer === "") return [];
  if (!pointer.startsWith("/")) return null;
  return pointer
    .slice(1)
    .split("/")
    .map((segment) => segment.replaceAll("~1", "/").replaceAll("~0", "~"));
}

export function getValueByPointer(value: JsonValue | undefined, pointer: string): JsonValue | undefined {
  const segments = parsePointer(pointer);
  return segments ? readState(value, segments) : undefined;
}

export function readState(value: JsonValue | undefined, segments: readonly string[]): JsonValue | undefined {
  return segments.reduce(readMember, value);
}

/**
 * Stores `value` so that the same segments read it afterwards. Whatever stands in the way becomes an object.
 * False when nothing was stored: without segments the value replaces the whole state, which stays an object.
 */
export function writeState(state: JsonObject, segments: readonly string[], value: JsonValue): boolean {
  const name = segments.at(-1);
  if (name === undefined) return isRecord(value) && replaceMembers(state, value);
  let container: Container = state;
  segments.slice(0, -1).forEach((segment, place) => {
    const present = readMember(container, segment);
    const step: Container = canHold(present, segments[place + 1] ?? name) ? present : {};
    if (step !== present) setMember(container, segment, step);
    container = step;
  });
  setMember(container, name, value);
  return true;
}

/** Removes a member of an object; elements of lists stay. Without segments the state is emptied. */
export function deleteState(state: JsonObject, segments: readonly string[]): void {
  const name = segments.at(-1);
  if (name === undefined) {
    for (const member of Object.keys(state)) delete state[member];
    return;
  }
  let parent: JsonValue | undefined = state;
  for (const segment of segments.slice(0, -1)) {
    if (!isRecord(parent)) return;
    parent = readMember(parent, segment);
  }
  if (isRecord(parent)) delete parent[name];
}

function replaceMembers(state: JsonObject, members: JsonObject): true {
  deleteState(state, []);
  for (const [name, member] of Object.entries(members)) setMember(state, name, member);
  return true;
}

/** One step of reading. */
export function readMember(value: JsonValue | undefined, segment: string): JsonValue | undefined {
  if (Array.isArray(value)) return isIndex(segment) ? value[Number(segment)] : undefined;
  return isRecord(value) && Object.hasOwn(value, segment) ? value[segment] : undefined;
}

function canHold(value: JsonValue | undefined, segment: string): value is Container {
  // One past the end adds an element; any further would leave a hole.
  return Array.isArray(value) ? isIndex(segment) && Number(segment) <= value.length : isRecord(value);
}

function isIndex(segment: string): boolean {
  return /^\d+$/.test(segment);
}

function setMember(container: Container, name: string, value: JsonValue): void {
  // A plain assignment to "__proto__" would change the object's prototype instead.
  const key = Array.isArray(container) ? Number(name) : name;
  Object.defineProperty(container, key, { value, writable: true, enumerable: true, configurable: true });
}

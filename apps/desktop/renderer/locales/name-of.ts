import type { Lookup } from "./translate";

/** What the author calls a thing that the data know by an id, such as a verdict or a kind of work. */
export function nameOf(id: string, t: Lookup): string {
  const key = `names.${id}`;
  const name = t(key);
  return name === key ? id : name;
}

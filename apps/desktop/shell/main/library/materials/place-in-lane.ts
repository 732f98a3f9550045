import { existsSync, mkdirSync, readdirSync } from "node:fs";
import { dirname, join, parse } from "node:path";
import { characterBoundary, DEFAULT_DISK_NAME_MAX_LENGTH } from "@tessary/shared-contracts";
import { assertWithinProject } from "../../ground/path-safety/containment";
import { assertProjectFolder } from "../../ground/path-safety/project-paths";
import { derivedRelPathFor, formatOf } from "./ingestion/source-path";
import type { Lane } from "./lane";

/** A folder for sources. Work that ends after its project was deleted must not bring the project's folder back. */
export function makeSourceFolder({ scope, materialsRoot }: Lane, name = ""): string {
  if (scope === "project") assertProjectFolder(dirname(materialsRoot));
  const folder = join(materialsRoot, name);
  assertWithinProject(materialsRoot, folder);
  mkdirSync(folder, { recursive: true });
  return folder;
}

const sourcesIn = (folder: string): string[] => (existsSync(folder) ? readdirSync(folder).filter(formatOf) : []);

/** Whether a source of the folder has the same name but another extension: both would have one derived text. */
export function hasStemConflict(folder: string, name: string): boolean {
  const wanted = parse(name.toLowerCase());
  return sourcesIn(folder).some((source) => {
    const { name: stem, ext } = parse(source.toLowerCase());
    return stem === wanted.name && ext !== wanted.ext;
  });
}

/** The name itself, or the next one of which neither the file nor its derived text exists. */
export function freeSourcePath(folder: string, name: string): string {
  const textOf = (source: string) => derivedRelPathFor(source).toLowerCase();
  const taken = new Set(sourcesIn(folder).map(textOf));
  const { name: stem, ext } = parse(name);
  let candidate = name;
  for (let count = 1; taken.has(textOf(candidate)) || existsSync(join(folder, candidate)); count++) {
    const suffix = `-${count}`;
    // What tells the names apart must not be cut off the name of the derived text.
    const room = Math.min(stem.length, DEFAULT_DISK_NAME_MAX_LENGTH - suffix.length);
    candidate = `${stem.slice(0, characterBoundary(stem, room))}${suffix}${ext}`;
  }
  return join(folder, candidate);
}

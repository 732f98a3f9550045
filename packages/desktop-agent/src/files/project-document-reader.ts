import { stat } from "node:fs/promises";
import { join } from "node:path";
import { errorMessage, isRecord } from "@tessary/shared-contracts";
import { readRegularFile } from "./read-regular-file";
import { readYaml } from "./read-yaml";

/** The fields of `project.yaml` as they were stored, unchecked. Everybody reads the same record: never change it. */
export type StoredProject = Readonly<Record<string, unknown>>;

export type ProjectDocumentReading =
  | { project: StoredProject }
  | { problem: "missing" | "unreadable" | "not YAML"; error: string }
  | { problem: "not a mapping" };

let findKnownProject: (projectPath: string) => Promise<ProjectDocumentReading | undefined> = async () => undefined;

/**
 * The application knows most documents already. A long one is then parsed and checked once for everyone, and beside other
 * work.
 */
export function setKnownProjects(find: typeof findKnownProject): void {
  findKnownProject = find;
}

/** The last file that was parsed. A long novel's document takes over a second. */
let latest: { fileState: string; reading: ProjectDocumentReading } | undefined;

/** Parses the project document only when its file has changed. */
export async function readProjectDocument(projectPath: string): Promise<ProjectDocumentReading> {
  const file = join(projectPath, "project.yaml");
  try {
    const known = await findKnownProject(projectPath);
    if (known) return known;
    // Asked before the text is read: a change in between shows at the next call.
    const { size, mtimeMs, ino } = await stat(file);
    const fileState = `${file} ${size} ${mtimeMs} ${ino}`;
    if (latest?.fileState !== fileState)
      latest = { fileState, reading: parse((await readRegularFile(file)).toString()) };
    return latest.reading;
  } catch (error) {
    const isMissing = (error as NodeJS.ErrnoException).code === "ENOENT";
    return { problem: isMissing ? "missing" : "unreadable", error: errorMessage(error) };
  }
}

function parse(text: string): ProjectDocumentReading {
  try {
    const project = readYaml(text);
    return isRecord(project) ? { project } : { problem: "not a mapping" };
  } catch (error) {
    return { problem: "not YAML", error: errorMessage(error) };
  }
}

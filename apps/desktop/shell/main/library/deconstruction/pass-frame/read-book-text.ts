import { stat } from "node:fs/promises";
import { join } from "node:path";
import type { ChapterHeading, Material, ParagraphBlock } from "@tessary/shared-contracts";
import { readSharedText, type SharedText, shareText } from "../../../ground/text-thread/shared-text";
import type { TextThreads } from "../../../ground/text-thread/text-threads";
import { derivedRelPathForMaterial, readDerivedBytes, relInMaterialsOfSourcePath } from "../../materials/lanes";
import type { RegisteredSource } from "../../materials/material-store";
import type { Materials } from "../../materials/materials";
import { bookTextJob, chapterLabelsJob } from "./book-text-job";

export interface BookText {
  derived: string;
  /** The same for work in other threads. */
  shared: SharedText;
  /** As the job knows it. */
  hash: string;
  /** The place in this list is the number by which a paragraph is cited. */
  blocks: readonly ParagraphBlock[];
  chapters: Material["chapters"];
  /** By chapter index. */
  headings: ReadonlyMap<number, ChapterHeading>;
}

/** Undefined when the text is missing or its folder is out of reach. */
export type ReadBookText = (material: RegisteredSource) => Promise<BookText | undefined>;

export interface BookFileNeeds {
  materials: Pick<Materials["materialIndexer"], "resolveLaneForMaterial">;
  textThreads: Pick<TextThreads, "run" | "answers">;
}

/** For the passes of one pipeline: the text of a long novel takes a good part of a second, and all passes need it. */
export function createBookReader({ materials, textThreads }: BookFileNeeds): ReadBookText {
  let known: { version: string; book: BookText } | undefined;
  return async (material) => {
    const file = await derivedFileOf(material, materials);
    if (file && file.version === known?.version) return known.book;
    const bytes = await file?.read();
    if (!file || !bytes) return undefined;
    const [blocks, headings]: [ParagraphBlock[], Map<number, ChapterHeading>] = [[], new Map()];
    const text = { derived: "", shared: shareText(""), hash: "" };
    const book = { ...text, blocks, chapters: material.chapters, headings };
    for await (const part of textThreads.answers(bookTextJob, { bytes, chapters: material.chapters })) {
      if (part.text) Object.assign(book, part.text, { derived: readSharedText(part.text.shared) });
      for (const block of part.blocks ?? []) blocks.push(block);
      book.chapters = part.chapters ?? book.chapters;
      for (const heading of part.headings ?? []) headings.set(heading.chapterIndex, heading);
    }
    known = { version: file.version, book };
    return book;
  };
}

export type ReadChapterLabels = (material: RegisteredSource) => Promise<Record<string, string>>;

/** The page asks for them after every step of a job. */
const LABELS_KEPT = 32;

/** How the chapters of a novel are called, by their index. None when the text cannot be read. */
export function createChapterLabelReader({ materials, textThreads }: BookFileNeeds): ReadChapterLabels {
  const known = new Map<string, Record<string, string>>();
  return async (material) => {
    const file = await derivedFileOf(material, materials);
    if (!file || material.chapters.length === 0) return {};
    const found = known.get(file.version);
    if (found) return found;
    const bytes = await file.read();
    if (!bytes) return {};
    const labels = await textThreads.run(chapterLabelsJob, { bytes, chapters: material.chapters });
    if (known.size >= LABELS_KEPT) known.clear();
    known.set(file.version, labels);
    return labels;
  };
}

/** `version` changes with the text, and with the chapters that the material has in it. */
async function derivedFileOf(material: RegisteredSource, { resolveLaneForMaterial }: BookFileNeeds["materials"]) {
  const lane = resolveLaneForMaterial(material);
  const relPath = relInMaterialsOfSourcePath(material);
  const derivedRelPath = derivedRelPathForMaterial(material);
  if (!lane || relPath === undefined || derivedRelPath === undefined) return undefined;
  const file = join(lane.materialsRoot, derivedRelPath);
  const found = await stat(file).catch(() => undefined);
  if (!found) return undefined;
  const chapters = material.chapters.map(({ title, charStart }) => `${charStart}${title ?? ""}`).join("\n");
  return {
    version: [file, found.mtimeMs, found.size, chapters].join("\n"),
    read: () => readDerivedBytes(lane, relPath),
  };
}

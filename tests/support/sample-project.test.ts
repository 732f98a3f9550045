/*
 * Checks the generated sample novel, its plan and the project folder made from them. Text and plan
 * are made separately from the same options, so the tests look at size, repetition, the shared
 * contracts and the scene graph one by one. The last group writes a folder once, reads it back
 * from disk and compares files, records and scenes with each other.
 */
import { mkdtemp, readdir, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { projectDocumentSchema, validateSceneGraph } from "@tessary/shared-contracts";
import { load } from "js-yaml";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { makeSampleProject, sampleDocument, sampleNovel } from "./sample-project";

describe("a long novel", () => {
  // 3000 chapters of 1667 characters make 5,001,000, which is the five million that the size is
  // measured against.
  const options = { chapters: 3000, charactersPerChapter: 1667 };

  test("has the size asked for and no paragraph twice", () => {
    // Pieces that begin with an asterisk or a hyphen count neither for the size nor as repeats.
    const paragraphs = sampleNovel(options)
      .split("\n\n")
      .filter((paragraph) => !/^[*-]/.test(paragraph));
    const length = paragraphs.join("\n\n").length;
    // Two per cent either way: from 4.9 to 5.1 million characters.
    expect(Math.abs(length / 5_000_000 - 1)).toBeLessThan(0.02);
    expect(new Set(paragraphs).size).toBe(paragraphs.length);
  });

  test("has a plan that the contracts accept as it stands", () => {
    const document = sampleDocument(options);
    // Equality after parsing shows more than validity: the schema has neither stripped a field nor
    // filled in a default.
    expect(projectDocumentSchema.parse(document)).toEqual(document);
    expect(validateSceneGraph(document.scene_graph!)).toEqual([]);
  });
});

test.each([1, 3, 9])("a book of %i chapters is whole too", (chapters) => {
  const document = sampleDocument({ chapters });
  expect(projectDocumentSchema.parse(document).novel?.chapters).toHaveLength(chapters);
  expect(validateSceneGraph(document.scene_graph!)).toEqual([]);
  // The same options must give the same text, or a failure could not be repeated; another seed
  // must change it.
  expect(sampleNovel({ chapters })).toBe(sampleNovel({ chapters }));
  expect(sampleNovel({ chapters })).not.toBe(sampleNovel({ chapters, seed: 2 }));
});

describe("a project folder", () => {
  let folder: string;
  beforeAll(async () => {
    folder = await mkdtemp(join(tmpdir(), "sample-project-"));
    makeSampleProject({ folder, chapters: 60 });
  });
  afterAll(() => rm(folder, { recursive: true }));

  test("holds each chapter in the file that its record names, whatever the encoding", async () => {
    const document = projectDocumentSchema.parse(load(await readFile(join(folder, "project.yaml"), "utf8")));
    const chapters = document.novel!.chapters;
    // As many files as records, so no chapter file is left over without a record.
    expect(await readdir(join(folder, "chapters"))).toHaveLength(chapters.length);
    const names = new Map(document.asset_cards!.map((card) => [card.id, card.name]));
    // Keys are chapter indexes from zero. The folder needs at least 38 chapters for both to occur,
    // and 60 are made.
    const encodings: Record<number, string> = { 16: "gbk", 37: "utf-16le" };
    for (const [index, chapter] of chapters.entries()) {
      const bytes = await readFile(join(folder, chapter.sections[0]!.content_file));
      // Being fatal, the decoder throws on bytes that do not fit the encoding, where it would
      // otherwise put in replacement characters. It also drops a byte order mark, so the front
      // matter still begins the text.
      const text = new TextDecoder(encodings[index] ?? "utf-8", { fatal: true }).decode(bytes);
      expect(text).toMatch(new RegExp(`^---\norder: ${index}\n---\n`));
      // Who leads the first scene and where it plays.
      const [leader, , place] = document.scene_graph!.nodes[index * 2]!.assetRefs!.map((id) => names.get(id));
      // Scenes come two to a chapter, so chapter 5 opens with node 10. The first reference is the
      // leader and the third the place; the second is skipped.
      expect(text).toContain(leader);
      expect(text).toContain(place);
    }
  });
});

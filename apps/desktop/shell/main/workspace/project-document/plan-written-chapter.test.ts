/*
 * Runs planWrittenChapter on projects in a temporary folder and checks the plan as it is loaded
 * back. Each test has a home of its own, and saving again within a test sets the project back to a
 * known state.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import {
  type EpisodeOutline,
  episodeOutlineSchema,
  type FieldMetadata,
  type ProjectDocument,
} from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it } from "vitest";
import { openProjectDocuments } from "../../../../../../tests/support/project-documents";
import { createEmptyProjectDocument } from "./new-document";
import { planWrittenChapter } from "./plan-written-chapter";

let home: string;
let folder: string;
let documents: ReturnType<typeof openProjectDocuments>;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "plan-written-"));
  folder = join(home, "长夜");
  mkdirSync(join(folder, "chapters"), { recursive: true });
  documents = openProjectDocuments(home);
});
afterEach(() => rmSync(home, { recursive: true }));

/**
 * A name serves as id, title and file name, and its position as the sort_order. Only the first
 * chapter is paired with an episode, and only 空 has a heading without prose.
 */
function save(names: string[], more: Partial<ProjectDocument> = {}): void {
  const chapters = names.map((id, sort_order) => {
    const content_file = `chapters/${id}.md`;
    writeFileSync(join(folder, content_file), id === "空" ? "# 空\n" : "雨停了。");
    return { id, title: `《${id}》`, sort_order, sections: [{ id: "s", sort_order: 0, content_file }] };
  });
  documents.saveProject(folder, {
    ...createEmptyProjectDocument("长夜"),
    novel: { chapters, episode_chapters: { "ep-1": "第01章" } },
    ...more,
  });
}
const episode = (id: string, index: number): EpisodeOutline => episodeOutlineSchema.parse({ id, index, title: id });
const planned = () =>
  documents
    .loadProject(folder)
    ?.episode_outlines?.map(({ id, index, title, status }) => `${index} ${id} ${title} ${status}`);

it("gives an imported chapter its episode, also in a work without an outline", async () => {
  save(["第01章", "第02章", "空"]);
  // The second call finds the chapter paired already, 空 has no prose, and the last id belongs to
  // no chapter. None of these is a refusal, and none adds an episode.
  for (const id of ["第02章", "第02章", "空", "没有的章"]) {
    expect(await planWrittenChapter(documents, folder, id)).toBeUndefined();
  }
  // The id is ep-2 although the outline was empty, because the pairs already use ep-1.
  expect(planned()).toEqual(["1 ep-2 《第02章》 drafted"]);
  expect(documents.loadProject(folder)?.novel?.episode_chapters).toMatchObject({ "ep-2": "第02章" });
});

it("makes room among the planned ones, unless they are locked", async () => {
  const scene = { id: "S-1", storyTime: 0, presentationOrder: { chapter: 1, pos: 0 }, role: "normal", lineTags: [] };
  // The chapter 番外 has sort_order 1, where both ep-2 and the scene already are, so both have to
  // move.
  const story = {
    episode_outlines: [episode("ep-1", 0), episode("ep-2", 1)],
    scene_graph: { nodes: [scene], lines: [], edges: [] } as unknown as ProjectDocument["scene_graph"],
  };
  const locked = { version: 1, source: "user", locked: true, dependsOn: [], stale: false } satisfies FieldMetadata;
  save(["第01章", "番外"], { ...story, field_metadata: { episode_outlines: locked } });
  expect(await planWrittenChapter(documents, folder, "番外")).toContain("集纲已锁定");
  save(["第01章", "番外"], { ...story, field_metadata: { scene_graph: locked } });
  expect(await planWrittenChapter(documents, folder, "番外")).toContain("场景图已锁定");
  // Still the two that were saved, since a refusal leaves the document as it was.
  expect(planned()).toHaveLength(2);

  save(["第01章", "番外"], story);
  expect(await planWrittenChapter(documents, folder, "番外")).toBeUndefined();
  // The new episode stands last in the list but has index 1; ep-2 moved from 1 to 2.
  expect(planned()).toEqual(["0 ep-1 ep-1 planned", "2 ep-2 ep-2 planned", "1 ep-3 《番外》 drafted"]);
  expect(documents.loadProject(folder)?.scene_graph?.nodes[0]?.presentationOrder.chapter).toBe(2);
});

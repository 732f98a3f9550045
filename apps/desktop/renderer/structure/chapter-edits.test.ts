// @vitest-environment jsdom
import { isSceneInEpisode, PENDING_CHAPTER_SENTINEL, type SceneGraph } from "@tessary/shared-contracts";
import { beforeEach, expect, it, vi } from "vitest";
import { DEFAULT_METADATA } from "../store/creative-fields/field-values";
import { useToastStore } from "../store/toasts";
import { useAppStore } from "../store/use-app-store";
import { addLine } from "./causal-timeline/line-edits";
import { dropOnChapter } from "./causal-timeline/scene-drops";
import { addSceneInChapter, insertChapter, parkScene } from "./chapter-edits";

// The window's store takes it over when it is loaded.
vi.hoisted(() => Object.assign(window, { brimelDesktop: { syncField: async () => undefined } }));

/**
 * The id is made from the first index and doesn't follow later shifts: after an insertion, ep-2
 * can stand at index 3.
 */
const episode = (index: number) => ({ id: `ep-${index}`, index, title: `第 ${index} 集`, status: "planned" });
/**
 * The extra fields are spread last, so they can add to the defaults or replace them.
 */
const at = (id: string, chapter: number, more: object = {}) => ({
  id,
  lineTags: [],
  storyTime: 0,
  role: "normal",
  presentationOrder: { chapter, pos: 0 },
  ...more,
});

const graph = () => useAppStore.getState().creativeFields.scene_graph as SceneGraph;
const scene = (id: string) => graph().nodes.find((node) => node.id === id);
/**
 * Used to tell that an edit wrote something, or that a refused or needless one left nothing to
 * undo.
 */
const steps = () => useAppStore.getState().fieldUndoStack.length;
const scenesOf = (episodeId: string) =>
  graph().nodes.flatMap((node) => (isSceneInEpisode(node, episodeId) ? node.id : []));

beforeEach(() => {
  const wide = { presentationSpans: [0, 1].map((index) => ({ episodeId: `ep-${index}`, pos: 0 })) };
  // S-1 belongs to one episode and S-2 spans two. S-3 sits at 600, which leaves a gap: there are
  // four episodes, yet the next free episode id is ep-601.
  const nodes = [at("S-1", 0, { episodeId: "ep-0" }), at("S-2", 0, wide), at("S-3", 600, { episodeId: "ep-600" })];
  useToastStore.setState({ toasts: [] });
  useAppStore.setState({
    currentProject: { path: "/长夜", name: "", type: "novel" },
    projectDocumentHydrated: true,
    creativeFields: {
      scene_graph: { nodes, lines: [], edges: [] },
      episode_outlines: [0, 1, 2, 600].map(episode),
    },
    fieldMetadata: {},
    fieldUndoStack: [],
    novelChapters: [],
  });
});

it("lets a chapter be written with every scene that stands in its column", () => {
  dropOnChapter("S-1", 2);
  dropOnChapter("S-2", 2);
  addSceneInChapter(2);
  expect(scenesOf("ep-2")).toEqual(["S-1", "S-2", "S-4"]);
  // The move to a single chapter ends the span over episodes 0 and 1.
  expect(scene("S-2")?.presentationSpans).toBeUndefined();
  expect(useAppStore.getState().selectedNodeId).toBe("S-4");

  parkScene("S-1");
  // The expected scene is built without an episodeId, so parking must take the link to the episode
  // away along with the chapter.
  expect(scene("S-1")).toEqual(at("S-1", PENDING_CHAPTER_SENTINEL));
  // Two drops, one new scene and one parking make four steps.
  expect(steps()).toBe(4);
});

it("gives what is new no id under which something that was deleted is still spoken of", () => {
  const { creativeFields } = useAppStore.getState();
  const emotion_curve = { unit: "scene", points: [{ refId: "S-8", sceneMood: "沉重" }] };
  // S-8, L-4 and ep-700 are mentioned here although no such scene, line or episode exists. New ids
  // go one past them, to S-9, L-5 and ep-701, where the stored scenes and episodes alone would
  // lead to S-4 and ep-601.
  const promise_registry = { promises: [{ id: "p1", deadlineEpisodeId: "ep-700" }] };
  const arc_registry = { beats: [{ id: "b1", arcRef: "L-4" }] };
  useAppStore.setState({ creativeFields: { ...creativeFields, emotion_curve, promise_registry, arc_registry } });
  addSceneInChapter(2);
  addLine();
  insertChapter(1);
  expect(graph().nodes.at(-1)?.id).toBe("S-9");
  expect(graph().lines.at(-1)?.id).toBe("L-5");
  expect(useAppStore.getState().creativeFields.episode_outlines).toContainEqual(
    expect.objectContaining({ id: "ep-701", index: 1 }),
  );
});

it("writes nothing for a scene that stays where it is", () => {
  dropOnChapter("S-1", 0);
  // Chapter 1 is the second one S-2 spans, so the drop is no move even though its
  // presentationOrder says 0.
  dropOnChapter("S-2", 1);
  dropOnChapter("nobody", 1);
  expect(steps()).toBe(0);
});

it("inserts a chapter anywhere, and never half of it", () => {
  const messages = () => useToastStore.getState().toasts.map(({ message }) => message);
  // Inserting a chapter touches both the episodes and the scene graph. With just the graph locked,
  // neither may be written: one message appears and no step is added.
  const locked = { ...DEFAULT_METADATA, locked: true };
  useAppStore.setState({ fieldMetadata: { scene_graph: locked } });
  insertChapter(2);
  expect(messages()).toEqual([expect.stringContaining("locked")]);
  expect(steps()).toBe(0);

  useAppStore.setState({ fieldMetadata: {} });
  addSceneInChapter(2);
  insertChapter(2);
  // The scene moves from chapter 2 to 3 together with its episode and keeps the id ep-2. Episode
  // 600 shifts to 601, while the new one takes index 2 but stands at the end of the list.
  expect(scene("S-4")).toMatchObject({ episodeId: "ep-2", presentationOrder: { chapter: 3 } });
  expect(useAppStore.getState().creativeFields.episode_outlines).toMatchObject([
    ...[{ index: 0 }, { index: 1 }, { id: "ep-2", index: 3 }, { index: 601 }],
    { id: "ep-601", index: 2 },
  ]);
  // The new scene makes one step and the insertion two, though a single undo below takes both of
  // those back.
  expect(steps()).toBe(3);

  const { undoField, redoField } = useAppStore.getState();
  useAppStore.setState({ fieldMetadata: { episode_outlines: locked } });
  // A lock on one of the two fields holds back the whole undo, so the stack stays at three.
  undoField();
  expect(steps()).toBe(3);
  useAppStore.setState({ fieldMetadata: {} });
  undoField();
  expect(useAppStore.getState().creativeFields.episode_outlines).toHaveLength(4);
  expect(scene("S-4")).toMatchObject({ presentationOrder: { chapter: 2 } });
  // Redo restores the two fields together as well: five episodes again, and the scene back in
  // chapter 3.
  redoField();
  expect(useAppStore.getState().creativeFields.episode_outlines).toHaveLength(5);
  expect(scene("S-4")).toMatchObject({ presentationOrder: { chapter: 3 } });
});

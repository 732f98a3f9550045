// @vitest-environment jsdom
import { act } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { useAppStore } from "../store/use-app-store";
import { latestChangedEpisodePhase, latestChangedPhaseId } from "./active-phase";
import { addEpisode } from "./add-episode";
import { OutlineEditor } from "./outline-page";
import { removeEpisode } from "./remove-episode";

// The window's store takes it over when it is loaded.
vi.hoisted(() => {
  // The bridge's fixed answer to a press on the lock: it is open.
  const toggleFieldLock = async () => ({ ok: true, locked: false });
  Object.assign(window, { brimelDesktop: { syncField: async () => undefined, toggleFieldLock } });
});

let root: Root;

beforeEach(() => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  // jsdom has no `matchMedia`. The event target supplies the listener methods, and no query
  // matches.
  vi.stubGlobal("matchMedia", () => Object.assign(new EventTarget(), { matches: false }));
  // The clock stands still until `pause` moves it, so a test decides when typed text gets stored.
  vi.useFakeTimers();
  openProject("/长夜", { phases: [{ id: "p1", title: "卷一" }] });
  root = createRoot(document.body.appendChild(document.createElement("div")));
  act(() => root.render(<OutlineEditor />));
});
afterEach(() => {
  // Unmounted while the fake clock is in place, because timers set on it have to be cleared on it.
  act(() => root.unmount());
  vi.useRealTimers();
});

/**
 * Goes through the state in which the project is known but its document is not there yet. The
 * creative fields are replaced as a whole, so nothing stays from the project before.
 */
function openProject(path: string, outline: object | undefined) {
  useAppStore.setState({ currentProject: { path, name: "", type: "novel" }, projectDocumentHydrated: false });
  useAppStore.setState({ projectDocumentHydrated: true, creativeFields: { outline } });
}
const stored = () => useAppStore.getState().creativeFields.outline;
/**
 * Looks for a label with exactly this text and follows it to its control; without one, the text is
 * taken as an `aria-label`.
 */
const field = (label: string) => {
  const labelled = [...document.querySelectorAll("label")].find(({ textContent }) => textContent === label);
  const control = labelled
    ? document.getElementById(labelled.htmlFor)
    : document.querySelector(`[aria-label="${label}"]`);
  return control as HTMLInputElement;
};
const type = (label: string, text: string) =>
  act(() => {
    const input = field(label);
    // The setter comes from the element's own prototype, as a field may be an input or a textarea.
    // It gets past React's record of the value, so the event counts as a change.
    Object.getOwnPropertyDescriptor(Object.getPrototypeOf(input), "value")?.set?.call(input, text);
    input.dispatchEvent(new Event("input", { bubbles: true }));
  });
const press = (name: string) => act(() => (document.querySelector(`[aria-label="${name}"]`) as HTMLElement).click());
/**
 * Long enough here for typed text to reach the store.
 */
const pause = () => act(() => vi.advanceTimersByTime(500));

it("stores what was typed, and keeps it when somebody else stores another part", () => {
  type("Main Goal", "活下去");
  pause();
  // Storing the goal also writes the two lists that the outline did not have, as empty ones.
  expect(stored()).toEqual({
    main_goal: "活下去",
    phases: [{ id: "p1", title: "卷一" }],
    major_turning_points: [],
    constraints: [],
  });
  type("Main Goal", "活下去，点灯");
  press("Add: Constraints");
  // Arrives while the goal and the new constraint are still unsaved, and changes both the same
  // goal and another part.
  const others = { main_goal: "统筹写的", phases: [{ id: "p1", title: "卷一", goal: "统筹写的" }], constraints: [] };
  act(() => useAppStore.setState({ creativeFields: { outline: others } }));
  expect(field("Main Goal").value).toBe("活下去，点灯");
  pause();
  // What was edited on the page wins for the goal and the constraints, while the phase goal
  // written by the other side survives.
  expect(stored()).toEqual({ ...others, main_goal: "活下去，点灯", major_turning_points: [], constraints: [""] });

  // Nothing is unsaved now, so the stored outline replaces what the page shows.
  act(() => useAppStore.setState({ creativeFields: { outline: { main_goal: "统筹写的", phases: [] } } }));
  pause();
  expect(field("Main Goal").value).toBe("统筹写的");
  // Exactly what was set: a page without changes of its own writes nothing back, not even the
  // empty lists.
  expect(stored()).toEqual({ main_goal: "统筹写的", phases: [] });
});

it("takes back the words that were typed a moment ago", () => {
  type("Main Goal", "活下去");
  // Pressed without a pause, so the undo has to cover words that were not stored yet.
  press("Undo");
  expect(field("Main Goal").value).toBe("");
  press("Redo");
  expect(field("Main Goal").value).toBe("活下去");
});

it("asks the leader for a field of this very phase, also while it is empty", () => {
  const sendAgentMessage = vi.fn(async () => true);
  act(() => useAppStore.setState({ sendAgentMessage }));
  // The button works for a filled and for an empty field, with a different request for each.
  for (const goal of ["点灯", ""]) {
    type("Phase Goal", goal);
    press("Polish with AI: Phase Goal");
  }
  // The phase is named by its number and title, which tells its goal from that of another phase.
  expect(sendAgentMessage.mock.calls).toEqual([
    [expect.stringMatching(/"Phase Goal \(phase 1: 卷一\)": its current value is "点灯"/)],
    [expect.stringMatching(/"Phase Goal \(phase 1: 卷一\)" is still empty/)],
  ]);
});

it("has the episodes of this very phase refined, whatever others are called", () => {
  const sendAgentMessage = vi.fn(async (_text: string) => true);
  const ask = () => {
    act(() =>
      [...document.querySelectorAll("button")].find((one) => one.textContent?.includes("Refine episodes"))?.click(),
    );
    return sendAgentMessage.mock.lastCall?.[0];
  };
  const episodes = [{ id: "e1", index: 0, title: "灯油", phase_ref: "p1" }];
  act(() =>
    useAppStore.setState({ sendAgentMessage, creativeFields: { outline: stored(), episode_outlines: episodes } }),
  );
  // A title that occurs once is enough by itself.
  expect(ask()).toContain('the volume "卷一",');
  const phases = ["p1", "p2"].map((id) => ({ id, title: "卷一" }));
  act(() => useAppStore.setState({ creativeFields: { outline: { phases } } }));
  // Two phases now share the title, so the number is added.
  expect(ask()).toContain('the volume "卷一 (phase 1)",');
});

it("stores a phase whose title is being replaced under its last one", () => {
  type("Phase Title", "");
  type("Phase Goal", "点灯");
  pause();
  // The empty title is held back, but it does not hold back the goal typed beside it.
  expect(stored()).toMatchObject({ phases: [{ title: "卷一", goal: "点灯" }] });
  expect(field("Phase Title").value).toBe("");
});

it("leaves the keyboard on the button that has added the first episode", () => {
  // Looked up anew at each call, so a button that React had replaced would be noticed.
  const addButton = () =>
    [...document.querySelectorAll("button")].find(({ textContent }) => textContent?.endsWith("Add episode"));
  addButton()?.focus();
  act(() => addButton()?.click());
  expect(useAppStore.getState().creativeFields.episode_outlines).toHaveLength(1);
  // Had the button been replaced when the first episode came, the focus would have fallen back to
  // the body.
  expect(document.activeElement).toBe(addButton());
});

it("offers to unlock the episodes where their lock is in the way", () => {
  const buttons = () => [...document.querySelectorAll("button")];
  const addButton = () => buttons().find(({ textContent }) => textContent?.endsWith("Add episode"));
  const locked = { version: 1, source: "user" as const, locked: true, dependsOn: [], stale: false };
  act(() => useAppStore.setState({ fieldMetadata: { episode_outlines: locked } }));
  expect(addButton()?.disabled).toBe(true);
  act(() =>
    buttons()
      .find(({ textContent }) => textContent?.endsWith("Unlock"))
      ?.click(),
  );
  // Nothing is awaited in this test, so the button has to be free before the bridge's answer can
  // arrive.
  expect(addButton()?.disabled).toBe(false);
});

it("writes of an episode only what the author has typed, and shows what the leader fills in beside it", () => {
  const episode = { id: "e1", index: 0, title: "灯油", phase_ref: "p1" };
  // Read from the store at each call, since every write brings a new list.
  const storedEpisode = () => (useAppStore.getState().creativeFields.episode_outlines as unknown[])[0];
  act(() => useAppStore.setState({ creativeFields: { outline: stored(), episode_outlines: [episode] } }));
  const edit = [...document.querySelectorAll("button")].find(({ textContent }) => textContent === "Edit");
  act(() => edit?.click());
  type("Hook", "谁换了灯油");
  // The summary arrives while the hook is typed but not yet stored.
  act(() =>
    useAppStore.setState({
      creativeFields: { outline: stored(), episode_outlines: [{ ...episode, summary: "统筹写的" }] },
    }),
  );
  expect(field("Summary").value).toBe("统筹写的");
  pause();
  // Writing the whole episode as it was when editing began would have lost the summary.
  expect(storedEpisode()).toMatchObject({ title: "灯油", summary: "统筹写的", hook: "谁换了灯油" });

  type("Title", "");
  pause();
  expect(field("Title").value).toBe("");
  // An emptied title stays empty in the field, while the stored one is kept.
  expect(storedEpisode()).toMatchObject({ title: "灯油" });
});

it("closes the gap of a removed episode, unless chapters behind it are written", () => {
  const episode_outlines = [0, 1, 2].map((index) => ({ id: `e${index}`, index, title: "集" }));
  // The scene belongs to the last episode and carries its chapter number, so the two have to move
  // together.
  const nodes = [{ id: "s1", episodeId: "e2", presentationOrder: { chapter: 2, pos: 0 } }];
  const scene_graph = { nodes, lines: [], edges: [] };
  const places = () =>
    (useAppStore.getState().creativeFields.episode_outlines as { index: number }[]).map(({ index }) => index);
  const { undoField, setNovelChapters } = useAppStore.getState();
  act(() => useAppStore.setState({ creativeFields: { episode_outlines, scene_graph } }));
  act(() => removeEpisode("e1"));
  // The episode behind the gap moves from 2 to 1, and its scene's chapter with it.
  expect(places()).toEqual([0, 1]);
  expect(useAppStore.getState().creativeFields.scene_graph).toMatchObject({
    nodes: [{ presentationOrder: { chapter: 1 } }],
  });
  // One undo brings back both the episodes and the scenes.
  act(undoField);
  expect(useAppStore.getState().creativeFields).toMatchObject({ episode_outlines, scene_graph });

  // A written chapter for the last episode, whose number must now hold.
  const written = { id: "第03章", title: "", sortOrder: 0, status: "draft" as const, sections: [], episodeId: "e2" };
  act(() => setNovelChapters([written]));
  act(() => removeEpisode("e1"));
  // The gap at 1 stays, because closing it would renumber the written chapter.
  expect(places()).toEqual([0, 2]);
});

it("adds an episode where its phase ends, unless chapters behind it are written", () => {
  // p2 and p4 have no episodes, which tests where an empty phase begins.
  const outline = { phases: ["p1", "p2", "p3", "p4"].map((id) => ({ id, title: id })) };
  const phases = ["p1", "p1", "p3"];
  const episode_outlines = phases.map((phase_ref, index) => ({ id: `e${index}`, index, title: "集", phase_ref }));
  const nodes = [{ id: "s1", episodeId: "e2", presentationOrder: { chapter: 2, pos: 0 } }];
  const planned = { outline, episode_outlines, scene_graph: { nodes, lines: [], edges: [] } };
  const { undoField, setNovelChapters } = useAppStore.getState();
  const order = () => {
    const episodes = useAppStore.getState().creativeFields.episode_outlines as typeof episode_outlines;
    return episodes.toSorted((a, b) => a.index - b.index).map(({ index, phase_ref }) => `${phase_ref} ${index}`);
  };
  act(() => useAppStore.setState({ creativeFields: planned }));
  act(() => addEpisode("p1", "新集"));
  // p1 ends at 1, so the new episode takes 2, and the one of p3 moves from 2 to 3 together with
  // its scene.
  expect(order()).toEqual(["p1 0", "p1 1", "p1 2", "p3 3"]);
  expect(useAppStore.getState().creativeFields.scene_graph).toMatchObject({
    nodes: [{ presentationOrder: { chapter: 3 } }],
  });
  act(undoField);
  // The episodes and the scenes were written as one gesture, so a single undo restores both.
  expect(useAppStore.getState().creativeFields).toMatchObject(planned);
  act(() => addEpisode("p2", "新集"));
  act(() => addEpisode("p4", "新集"));
  // p2 is empty and begins where p1 ends, at 2. p4 is empty too and begins behind the last
  // episode, at 4.
  expect(order()).toEqual(["p1 0", "p1 1", "p2 2", "p3 3", "p4 4"]);

  // The episode of p3, now at 3, gets a written chapter, so it can no longer move.
  const written = { id: "第04章", title: "", sortOrder: 0, status: "draft" as const, sections: [], episodeId: "e2" };
  act(() => setNovelChapters([written]));
  act(() => addEpisode("p1", "新集"));
  // The place at the end of p1 would be 2, but that would move the written chapter. The episode
  // goes to the end of the book and still belongs to p1.
  expect(order().at(-1)).toBe("p1 5");
});

it("adds the first episode of a phase that was added a moment ago behind all others", () => {
  const episode_outlines = [{ id: "e0", index: 0, title: "集", phase_ref: "p1" }];
  act(() => useAppStore.setState({ creativeFields: { outline: stored(), episode_outlines } }));
  // The last match is taken, as the new phase stands behind the first and has buttons with the
  // same texts.
  const pressLast = (text: string) =>
    act(() => [...document.querySelectorAll("button")].findLast((one) => one.textContent?.endsWith(text))?.click());
  pressLast("Add Phase");
  act(() => [...document.querySelectorAll<HTMLElement>("[aria-expanded][aria-label='New Phase']")].at(-1)?.click());
  // There is no pause before this press, so the phase may still be unstored. Were it not flushed
  // first, it would not be found in the outline, and the episode would get place 0, in front of
  // "e0".
  pressLast("Add episode");
  expect(useAppStore.getState().creativeFields.episode_outlines).toMatchObject([{ id: "e0", index: 0 }, { index: 1 }]);
});

it("leaves the typed text of one project out of the next", () => {
  // Opened without an outline, so the goal below is typed into an empty page.
  act(() => openProject("/空", undefined));
  type("Main Goal", "活下去");
  act(() => openProject("/晴日", { phases: [] }));
  // The time for storing the typed goal passes after the project has changed; it must not land in
  // the new one.
  pause();
  expect(stored()).toEqual({ phases: [] });
});

it("finds the phase that was changed last", () => {
  const [one, two, three] = [{ id: "1" }, { id: "2", title: "卷二" }, { id: "3" }];
  // The first phase is changed and the third is new. The later place in the list decides.
  expect(latestChangedPhaseId([one, two], [{ id: "1", title: "新" }, two, three])).toBe("3");
  // The copy of the second phase is another object with the same content, so it does not count as
  // changed.
  expect(latestChangedPhaseId([one, two], [{ id: "1", title: "新" }, { ...two }])).toBe("1");
  // A removed phase leaves nothing to open, and no phase that stays has changed.
  expect(latestChangedPhaseId([one, two], [one])).toBeNull();
  // Without a list to compare with, as at the first look, nothing counts as changed.
  expect(latestChangedPhaseId(undefined, [one])).toBeNull();

  const [a, b] = [
    { id: "a", phase_ref: "1" },
    { id: "b", phase_ref: "2" },
  ];
  // For episodes a removal does count: the phase that lost "b" is the answer.
  expect(latestChangedEpisodePhase([a, b], [a])).toBe("2");
  expect(latestChangedEpisodePhase([a, b], [{ ...a, title: "新" }])).toBe("1");
  expect(latestChangedEpisodePhase([a, b], [a, b])).toBeNull();
});

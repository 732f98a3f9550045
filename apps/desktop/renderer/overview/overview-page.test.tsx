// @vitest-environment jsdom
import { act } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { translate } from "../locales/translate";
import type { ChapterRecord } from "../store/chapter-files/chapter-record";
import { useAppStore } from "../store/use-app-store";
import { Activity } from "./activity";
import { GenreContract } from "./genre-contract";
import { ProjectCard } from "./project-card";

/**
 * vi.hoisted runs before the imports are evaluated, so the desktop object is on window before the
 * store module loads. The returned array collects the details of each saveProjectMeta call for the
 * tests to look at.
 */
const saved = vi.hoisted(() => {
  const saved: unknown[] = [];
  // The window's store takes it over when it is loaded.
  const brimelDesktop = {
    syncField: async () => undefined,
    // push answers the new length, which is above 0, so every save reports ok.
    saveProjectMeta: async (_path: string, details: unknown) => ({ ok: saved.push(details) > 0 }),
  };
  Object.assign(window, { brimelDesktop });
  return saved;
});

let root: Root;

/**
 * Subscribes to the project as the real page does, so that ProjectCard gets the new record after
 * each change in the store.
 */
function Page() {
  const project = useAppStore((state) => state.currentProject);
  return (
    <>
      {project && <ProjectCard project={project} />}
      <GenreContract />
    </>
  );
}
beforeEach(() => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  // Must come before the render, so that the pause before a save runs on the fake clock.
  vi.useFakeTimers();
  useAppStore.setState({
    currentProject: { path: "/长夜", name: "长夜", type: "novel", logline: "旧" },
    projectDocumentHydrated: true,
    creativeFields: { creative_brief: { rawRequirement: "点灯", genre_tags: ["悬疑"] } },
  });
  root = createRoot(document.body.appendChild(document.createElement("div")));
  act(() => root.render(<Page />));
});
afterEach(() => {
  act(() => root.unmount());
  vi.useRealTimers();
});

const field = (label: string) =>
  document.querySelector(`:is(input, textarea)[aria-label="${label}"]`) as HTMLInputElement | HTMLTextAreaElement;
/**
 * React remembers the last value through a setter of its own on the element. Calling the
 * prototype's setter goes around it, so React sees a difference when the input event arrives and
 * calls onChange.
 */
const type = (label: string, text: string) =>
  act(() => {
    Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field(label)), "value")?.set?.call(field(label), text);
    field(label).dispatchEvent(new Event("input", { bubbles: true }));
  });
const enter = (label: string, more?: KeyboardEventInit) =>
  act(() => field(label).dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true, ...more })));
const brief = () => useAppStore.getState().creativeFields.creative_brief;

it("adds a tag once, never in the middle of a composition and never over a brief that has not been read", () => {
  const tags = "Genre Tags";
  useAppStore.setState({ projectDocumentHydrated: false });
  type(tags, " 言情 ");
  // While the document is unread the store refuses the tag, and the typed text stays for the later
  // tries.
  enter(tags);
  useAppStore.setState({ projectDocumentHydrated: true });
  enter(tags, { isComposing: true });
  expect([brief(), field(tags).value]).toEqual([{ rawRequirement: "点灯", genre_tags: ["悬疑"] }, " 言情 "]);
  enter(tags);
  expect([brief(), field(tags).value]).toEqual([{ rawRequirement: "点灯", genre_tags: ["悬疑", "言情"] }, ""]);
  // A tag that is there already is not added, and its text is left in the input as typed.
  type(tags, "言情 ");
  enter(tags);
  expect(field(tags).value).toBe("言情 ");

  // React listens to focusout for onBlur. The event names no related target, so it counts as
  // leaving for elsewhere and both inputs store their text.
  for (const label of [tags, "World Rules (Never)"]) {
    type(label, "没有魔法");
    act(() => void field(label).dispatchEvent(new FocusEvent("focusout", { bubbles: true })));
  }
  expect(brief()).toMatchObject({ genre_tags: ["悬疑", "言情", "没有魔法"] });
  expect(useAppStore.getState().creativeFields.world_setting).toEqual({ world_constitution: ["没有魔法"] });
});

it("lets nothing be typed over a text that has not been read yet", () => {
  const project = { path: "/长夜", name: "长夜", type: "novel" } as const;
  // The project has no logline, which before reading may just mean that it is not known yet.
  act(() => useAppStore.setState({ currentProject: project, projectDocumentHydrated: false }));
  expect(field("One sentence that captures the story")).toMatchObject({ readOnly: true, placeholder: "" });
  act(() => useAppStore.setState({ projectDocumentHydrated: true }));
  expect(field("One sentence that captures the story").readOnly).toBe(false);
});

it("saves the details after a pause; a work keeps its name, and typing is not overwritten", () => {
  const logline = "One sentence that captures the story";
  type("Project Name", "");
  type(logline, "");
  // A change from elsewhere arrives while typed text waits to be saved. It must not replace what
  // is on the screen, so the synopsis input stays empty.
  act(() => useAppStore.getState().updateProjectMeta({ synopsis: "统筹写的" }));
  expect(field("Write the story synopsis...").value).toBe("");
  act(() => vi.advanceTimersByTime(500));
  // The emptied name falls back to the stored one, the emptied logline is saved as null, and the
  // synopsis from elsewhere is kept. One save carries all three.
  expect(saved).toEqual([expect.objectContaining({ name: "长夜", logline: null, synopsis: "统筹写的" })]);
  expect(field("Project Name").value).toBe("");

  // Nothing waits any more after the save, so now a change from elsewhere reaches the input.
  act(() => useAppStore.getState().updateProjectMeta({ logline: "新的一句" }));
  expect(field(logline).value).toBe("新的一句");
});

it("lists the newest chapters first, also those without a title", () => {
  // The ids run from c0 to c2 with sortOrder 0 to 2. The middle chapter has no title and is shown
  // by its id.
  const chapters = ["开灯", "", "夜班"].map((title, sortOrder) => ({ id: `c${sortOrder}`, title, sortOrder }));
  act(() => useAppStore.setState({ novelChapters: chapters as unknown as ChapterRecord[] }));
  act(() => root.render(<Activity t={(key, values) => translate("zh-CN", key, values)} versions={[]} />));
  expect([...document.querySelectorAll("button > :last-child")].map(({ textContent }) => textContent)).toEqual([
    "夜班",
    "（未命名 c1）",
    "开灯",
  ]);
});

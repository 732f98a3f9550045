// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { translate } from "../../locales/translate";
import { useAppStore } from "../../store/use-app-store";
import { PlanChangesView } from "./plan-changes-view";

// Vitest runs hoisted code before the imports, so the property exists by the time the store module
// is loaded.
vi.hoisted(() => Object.assign(window, { brimelDesktop: {} }));

it("tells chapters by the author's numbers, and growth by the character's name", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  // The card and the chapter are put in the store and not in the proposal, so their names must
  // come from the present plan.
  const episode_outlines = [{ id: "e4", index: 3, title: "渡口" }];
  useAppStore.setState({ creativeFields: { asset_cards: [{ id: "c1", name: "祝小满" }], episode_outlines } });
  const scene = (id: string, chapter: number) => ({ id, title: id, presentationOrder: { chapter, pos: 0 } });
  const beat = { id: "b1", arcRef: "growth:c1", episodeId: "e4", episodeIndex: 3, action: "advance" };
  const root = createRoot(document.body);
  const t = (key: string, values?: Record<string, string | number>) => translate("zh-CN", key, values);
  const textsOf = (field: string, after: object) => {
    // The key gives each field a fresh view.
    act(() => root.render(<PlanChangesView key={field} field={field} before={undefined} after={after} t={t} />));
    return [...document.querySelectorAll("li")].map(({ textContent }) => textContent);
  };
  // Stored chapter 3 reads as 4 and pos 0 as 1, while 999_999 reads as not yet placed. The title
  // is not repeated as a member.
  expect(textsOf("scene_graph", { nodes: [scene("封灯", 3), scene("钟响", 999_999)] })).toEqual([
    "新增 封灯呈现顺序第 4 章章内次序1",
    "新增 钟响呈现顺序待编排章内次序1",
  ]);
  // The beat has no name, so it is called after its arc and chapter; its id and episodeIndex stay
  // out.
  expect(textsOf("arc_registry", { beats: [beat] })).toEqual(["新增 祝小满 · 渡口弧祝小满所属章节渡口动作推进"]);
  act(() => root.unmount());
});

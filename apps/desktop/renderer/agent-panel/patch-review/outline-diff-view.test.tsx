// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { translate } from "../../locales/translate";
import { useAppStore } from "../../store/use-app-store";
import { EpisodeOutlineDiffView } from "./outline-diff-view";

// Hoisted above the imports, because the modules loaded by them may look for the desktop bridge on
// `window` as soon as they run.
vi.hoisted(() => Object.assign(window, { brimelDesktop: {} }));

it("tells what a proposal changes in an episode, and not only that it does", () => {
  // React warns about updates wrapped in `act` unless this flag is set.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  // The index counts from zero: 2 is shown as chapter 3.
  const episode = { id: "e1", index: 2, title: "铜铃", purpose: "找铃", core_event: "开门" };
  const moved = { id: "e4", index: 5, title: "江心", foreshadowing: ["铃裂了一道缝。"], dependsOn: [] };
  const gone = { id: "e2", index: 3, title: "渡口" };
  // The last episode has the title and index of "e2" but the id "e3". Episodes are matched by id,
  // so this has to show as one addition and one removal, not as a change.
  const after = [
    { ...episode, title: "封灯", core_event: "封灯" },
    { ...moved, foreshadowing: ["铃裂了一道缝。", "船上少一个人。"], phase_ref: "v2" },
    { ...gone, id: "e3", hook: "钟响" },
  ];
  // Lets the view show the `phase_ref` "v2" by the title of that volume instead of its id.
  useAppStore.setState({ creativeFields: { outline: { phases: [{ id: "v2", title: "灯市" }] } } });
  const root = createRoot(document.body);
  const t = (key: string, values?: Record<string, string | number>) => translate("zh-CN", key, values);
  act(() => root.render(<EpisodeOutlineDiffView before={[episode, moved, gone]} after={after} t={t} />));
  expect([...document.querySelectorAll("li")].map(({ textContent }) => textContent)).toEqual([
    "第 3 章 · 铜铃第 3 章 · 封灯 改写核心事件开门封灯",
    "第 6 章 · 江心 改写埋下的伏笔铃裂了一道缝。铃裂了一道缝。\n船上少一个人。所在卷灯市",
    "第 4 章 · 渡口 新钩子钟响",
    "第 4 章 · 渡口 删除",
  ]);
  act(() => root.unmount());
});

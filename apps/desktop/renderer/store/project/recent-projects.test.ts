/*
 * Checks the list of recent projects through whole stores. Each call of openWindow creates another
 * store over the same local storage, so a second one shows what the next start would read.
 */
import type { BrimelDesktop } from "@tessary/shared-contracts";
import { beforeEach, expect, it } from "vitest";
import { installLocalStorage } from "../../../../../tests/support/local-storage";
import { createAppStore } from "../app-store";
import type { ProjectRecord } from "./project-record";

beforeEach(installLocalStorage);

const openWindow = () => createAppStore({} as BrimelDesktop).getState;
const project = (name: string): ProjectRecord => ({ name, path: `/书/${name}`, type: "novel" });

it("keeps the twelve projects opened last, each once, until the next start", () => {
  const window = openWindow();
  for (let number = 1; number <= 13; number++) window().addRecentProject(project(`${number}`));
  // Thirteen additions have pushed out 1, so twelve remain. Adding 5 again moves it to the front
  // with its new details and drops its old entry, which leaves twelve again.
  window().addRecentProject({ ...project("5"), logline: "新" });
  const names = () => window().recentProjects.map(({ name }) => name);
  expect(names()).toEqual(["5", "13", "12", "11", "10", "9", "8", "7", "6", "4", "3", "2"]);
  expect(openWindow()().recentProjects).toEqual(window().recentProjects);

  window().removeRecentProject("/书/13");
  // Two entries share the path of 2: the earlier one stays, so 旧名 is dropped.
  window().replaceRecentProjects([project("2"), { ...project("2"), name: "旧名" }, project("1")]);
  expect(names()).toEqual(["2", "1"]);
  window().clearRecentProjects();
  expect(openWindow()().recentProjects).toEqual([]);
});

it("starts with what is sound in a damaged list", () => {
  localStorage.setItem("recent_projects", JSON.stringify([null, { name: "无路径" }, project("好"), "x"]));
  expect(openWindow()().recentProjects).toEqual([project("好")]);
  localStorage.setItem("recent_projects", '{"name":"x"}');
  expect(openWindow()().recentProjects).toEqual([]);
});

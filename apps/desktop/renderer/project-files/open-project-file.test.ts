/*
 * Runs `openProjectFile` against a real app store whose desktop answers only when the test says
 * so. That lets a test settle requests in another order than they were made, or move the author
 * elsewhere while one is pending. Each step then compares the view and active file with what
 * should be in front.
 */
import type { BrimelDesktop } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import { answeredLater } from "../../../../tests/support/answered-later";
import { installLocalStorage } from "../../../../tests/support/local-storage";
import { createAppStore } from "../store/app-store";
import { openProjectFile } from "./open-project-file";

function openWindow() {
  installLocalStorage();
  // `asked` holds the requests in the order they were made, so asked[1] belongs to the second file
  // opened through that call.
  const [texts, previews] = [answeredLater<[string], string | null>(), answeredLater<[string], string | null>()];
  const desktop: Partial<BrimelDesktop> = { readFile: texts.request, docxToHtml: previews.request };
  const store = createAppStore(desktop as BrimelDesktop);
  const seen = () => [store.getState().mainView, store.getState().activeFilePath];
  return { store, seen, texts, previews };
}

it("brings a file that takes long to the front only while the author waits for it", async () => {
  const { store, seen, texts } = openWindow();
  void openProjectFile(store, "/长夜/旧稿.md");
  void openProjectFile(store, "/长夜/一.md");
  // The newer request is answered first. The older one then finds that it is no longer the last,
  // and its tab opens in the background.
  await texts.asked[1]?.answer("一");
  await texts.asked[0]?.answer("旧稿");
  expect(seen()).toEqual(["files", "/长夜/一.md"]);
  expect(store.getState().openFiles.map(({ name }) => name)).toEqual(["一.md", "旧稿.md"]);

  void openProjectFile(store, "/长夜/二.md");
  // Turning to a page changes the place noted at the start of the request, so the file gets its
  // tab without coming to the front.
  store.getState().setActivePage("outline");
  await texts.asked[2]?.answer("二");
  expect(seen()).toEqual(["page", "/长夜/一.md"]);

  void openProjectFile(store, "/长夜/三.md");
  await texts.asked[3]?.answer("三");
  expect(seen()).toEqual(["files", "/长夜/三.md"]);
});

it("opens a Word file at once, and closes it again when it cannot be read", async () => {
  const { store, seen, previews } = openWindow();
  void openProjectFile(store, "/长夜/旧稿.docx");
  expect(seen()).toEqual(["files", "/长夜/旧稿.docx"]);
  expect(store.getState().openFiles).toMatchObject([{ content: "", isOnItsWay: true }]);
  await previews.asked[0]?.answer("<p>雪</p>");
  expect(store.getState().openFiles).toMatchObject([{ content: "<p>雪</p>", isOnItsWay: false }]);

  void openProjectFile(store, "/长夜/坏.docx");
  // Without a preview the tab that was opened early is closed again, and only the first document
  // remains.
  await previews.asked[1]?.answer(null);
  expect(store.getState().openFiles).toHaveLength(1);
});

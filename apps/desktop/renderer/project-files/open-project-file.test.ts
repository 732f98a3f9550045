import type { BrimelDesktop } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import { answeredLater } from "../../../../tests/support/answered-later";
import { installLocalStorage } from "../../../../tests/support/local-storage";
import { createAppStore } from "../store/app-store";
import { openProjectFile } from "./open-project-file";

it("brings a file that takes long to the front only while the author waits for it", async () => {
  installLocalStorage();
  const word = answeredLater<[string], string | null>();
  const desktop: Partial<BrimelDesktop> = { docxToHtml: word.request, readFile: async () => "雨停了。" };
  const store = createAppStore(desktop as BrimelDesktop);
  const seen = () => [store.getState().mainView, store.getState().activeFilePath];

  void openProjectFile(store, "/长夜/旧稿.docx");
  await openProjectFile(store, "/长夜/一.md");
  await word.asked[0]?.answer("<p>旧稿</p>");
  expect(seen()).toEqual(["files", "/长夜/一.md"]);
  expect(store.getState().openFiles.map(({ name }) => name)).toEqual(["一.md", "旧稿.docx"]);

  void openProjectFile(store, "/长夜/二.docx");
  store.getState().setActivePage("outline");
  await word.asked[1]?.answer("<p>二</p>");
  expect(seen()).toEqual(["page", "/长夜/一.md"]);

  void openProjectFile(store, "/长夜/三.docx");
  await word.asked[2]?.answer("<p>三</p>");
  expect(seen()).toEqual(["files", "/长夜/三.docx"]);
});

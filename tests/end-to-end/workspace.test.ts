/*
 * Works on projects through window.brimelDesktop, as a page would, and checks what the application
 * returns and what it leaves on disk. One work goes through versions, a copy, a new name, a killed
 * process and a broken project.yaml, each stage building on the one before. The other is a long
 * document that is loaded whole, then with a chapter fewer, then from a file whose end was cut
 * off.
 */
import { readFileSync, rmSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { dump } from "js-yaml";
import { expect, onTestFinished, test } from "vitest";
import { startBuiltApplication, temporaryHome } from "../support/built-application";
import { sampleDocument } from "../support/sample-project";

const keptHome = () => {
  const home = temporaryHome();
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));
  return home;
};
const start = async (home: string) => {
  const application = await startBuiltApplication({ home });
  onTestFinished(application.kill);
  return application;
};

test("a work stays safe through versions, copies, renames, a crash and damage", async () => {
  const home = keptHome();
  const first = await start(home);
  const folder = await first.page.evaluate(async () => {
    // This function runs in the page and sees nothing of the test around it, so later calls hand
    // over their values as an argument.
    const api = window.brimelDesktop;
    const project = await api.createProjectDirectory(undefined, "长夜");
    const work = { name: "长夜", type: "novel" } as const;
    // Registering comes first because the saved meta needs the project id it gives.
    const { projectId } = await api.ensureProjectRegistration({ ...work, localFingerprint: project });
    await api.saveProjectMeta(project, { ...work, projectId, creativeBrief: { rawRequirement: "" } });
    return project;
  });

  const chapter = join(folder, "chapters", "001.md");
  const section = { id: "s1", sort_order: 0, content_file: "chapters/001.md" };
  const versions = await first.page.evaluate(
    async ({ folder, chapter, section }) => {
      const api = window.brimelDesktop;
      await api.writeFile(chapter, "雨停了。");
      await api.syncChaptersMeta(folder, [{ id: "c1", title: "雨", sort_order: 0, sections: [section] }]);
      const { oid } = await api.gitCreateNode(folder, "初稿");
      await api.writeFile(chapter, "灯灭了。");
      await api.gitCreateNode(folder, "二稿");
      // Restoring adds an entry of its own instead of dropping 二稿, so the log has both drafts and
      // the return to the first.
      await api.gitRestoreVersion(folder, oid, "恢复到初稿");
      return (await api.gitLog(folder)).map(({ message }) => message);
    },
    { folder, chapter, section },
  );
  // 项目创建 comes from the application itself. Sorting both lists leaves the order of the log out of
  // the comparison.
  expect(versions.sort()).toEqual(["项目创建", "初稿", "二稿", "恢复到初稿"].sort());
  expect(readFileSync(chapter, "utf8")).toBe("雨停了。");

  const answers = await first.page.evaluate(async (project) => {
    const api = window.brimelDesktop;
    // The calls run one after the other: the copy is made under the next id, 00002, and the
    // renamed work keeps its id and its folder.
    return [await api.duplicateProject(project, "长夜 二"), await api.renameProject(project, "长明")];
  }, folder);
  expect(answers).toMatchObject([
    { ok: true, project: { projectId: "00002", name: "长夜 二" } },
    { ok: true, project: { projectId: "00001", name: "长明", path: folder } },
  ]);

  await first.kill();
  const file = join(folder, "project.yaml");
  // The brace is not closed, so the file no longer parses as YAML.
  writeFileSync(file, `${readFileSync(file, "utf8")}scene_graph: {`);
  const second = await start(home);
  const { names, notices, document } = await second.page.evaluate(async (project) => {
    const api = window.brimelDesktop;
    const notices: unknown[] = [];
    // Listening has to start before the document is loaded, or a notice sent during loading would
    // be missed.
    api.onToolEvent((event) => notices.push(event));
    const names = (await api.listRegisteredProjects()).map(({ projectId, name }) => `${projectId} ${name}`);
    return { names, notices, document: await api.loadProjectDocument(project) };
  }, folder);
  expect(names.sort()).toEqual(["00001 长明", "00002 长夜 二"]);
  expect(notices).toContainEqual(
    expect.objectContaining({ type: "project:quarantined", projectPath: folder, recovered: true }),
  );
  expect(document).toMatchObject({
    meta: { name: "长明", project_id: "00001" },
    creative_brief: { rawRequirement: "长明" },
    novel: { chapters: [{ title: "雨", sections: [section] }] },
  });
});

test("a long novel opens whole, and with what is left of it after damage", async () => {
  const { page, log, home } = await start(keptHome());
  const folder = join(home, "Documents", "Tessary", "长夜");
  await page.evaluate(() => window.brimelDesktop.createProjectDirectory(undefined, "长夜"));
  const file = join(folder, "project.yaml");
  const document = sampleDocument({ chapters: 300, charactersPerChapter: 4_000 });
  writeFileSync(file, dump(document, { lineWidth: -1, noRefs: true }));
  const load = () => page.evaluate((project) => window.brimelDesktop.loadProjectDocument(project), folder);
  expect(await load()).toEqual(document);

  const chapters = document.novel?.chapters ?? [];
  await page.evaluate(({ folder, chapters }) => window.brimelDesktop.syncChaptersMeta(folder, chapters), {
    folder,
    chapters: chapters.slice(1),
  });
  // The comparison leaves out meta and expects the 299 chapters that remain.
  const { meta, ...shorter } = { ...document, novel: { ...document.novel, chapters: chapters.slice(1) } };
  expect(await load()).toMatchObject(shorter);

  // Cuts 1000 bytes off the end, so the YAML breaks off midway. What was compared before, apart
  // from scene_graph, is still expected back.
  truncateSync(file, readFileSync(file).length - 1_000);
  const { scene_graph, ...whole } = shorter;
  expect(await load()).toMatchObject(whole);
  expect(log()).not.toContain("could not be read ahead");
});

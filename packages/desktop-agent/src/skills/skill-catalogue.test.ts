/*
 * Runs the catalogue, the package list, the switches and the payload on real folders below a
 * temporary home. Each test writes its skill folders and reads them back through the exported
 * functions. The skill helper uses the folder's path as the instructions, so the prompt of a
 * result tells which folder it was taken from.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { getSkillsConfigPath, setPackageEnabled, setSkillEnabled } from "./package-switches";
import { buildSkillCatalog } from "./skill-catalogue";
import { listSkillPackages } from "./skill-packages";
import { renderSkillPayload } from "./skill-payload";

let home: string;
let projectPath: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "skills-"));
  projectPath = join(home, "novel");
  // Node finds the home folder through HOME on POSIX systems and through USERPROFILE on Windows,
  // so both point to the temporary one.
  vi.stubEnv("HOME", home);
  vi.stubEnv("USERPROFILE", home);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

const write = (path: string, text = "") => {
  const file = join(home, path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
  return file;
};
/**
 * With an empty header the skill has no name of its own and is called like its folder.
 */
const skill = (folder: string, header = "") => write(`${folder}/SKILL.md`, `---\n${header}\n---\n${folder}`);
/** Each skill's name with the folder it came from. */
const found = async (extraRoots?: string[]) => {
  const { skills } = await buildSkillCatalog(projectPath, extraRoots);
  return Object.fromEntries(skills.map(({ name, prompt }) => [name, prompt]));
};

it("takes the first skill of a name, the project's own before all others", async () => {
  skill("novel/.brimel/skills/a");
  skill("extra/a");
  skill("extra/b");
  skill(".brimel/skills/pack/b");
  skill(".brimel/skills/pack/c");
  skill("novel/.brimel/pack/skills/c");
  skill("novel/.brimel/pack/skills/d");
  skill("novel/.brimel/pack/skills/e", "visibility: hidden");
  skill("novel/.brimel/pack/not-in-the-root");

  // Roots are searched in this order: the project's skills, extra, the author's pack, the
  // project's pack. So extra/a loses to the project's a, b comes from extra, and c from the
  // author's pack. The hidden e drops out, and not-in-the-root lies beside the pack's inner
  // "skills" folder, where nobody looks.
  const { skills } = await buildSkillCatalog(projectPath, [join(home, "extra")]);
  expect(skills.map(({ prompt, source }) => [prompt, source])).toEqual([
    ["novel/.brimel/skills/a", "project"],
    ["extra/b", "external"],
    [".brimel/skills/pack/c", "external"],
    ["novel/.brimel/pack/skills/d", "project"],
  ]);
});

it("never takes the system's own folders for packages", async () => {
  for (const folder of [
    "sessions",
    "history",
    "lint",
    "agents",
    "chapter-archive",
    "chapter-runs",
    "proposals",
    "unsaved",
  ]) {
    // Each folder holds a skill that could be loaded, so the empty results below come from the
    // folder's name alone.
    skill(`novel/.brimel/${folder}/chapter`);
  }
  expect(await found()).toEqual({});
  expect(await listSkillPackages(projectPath)).toEqual([]);
});

it("honours the author's switches, those of the project's own skills included", async () => {
  skill("novel/.brimel/skills/a");
  skill("novel/.brimel/skills/b", "name: 巡夜");
  skill(".brimel/skills/pack/c");
  // A damaged file switches nothing off, so all three skills load. The first change below then
  // replaces it with a proper one.
  write(".brimel/skills.json", "damaged");
  expect(Object.keys(await found())).toHaveLength(3);

  // Switching off twice must leave "a" in the list once, as the file's content below shows.
  setSkillEnabled("skills", "a", false);
  setSkillEnabled("skills", "a", false);
  // This is the name from the header; the folder is called b. The catalogue compares both names
  // with the switches.
  setSkillEnabled("skills", "巡夜", false);
  setPackageEnabled("pack", false);
  expect(await found()).toEqual({});
  expect(JSON.parse(readFileSync(getSkillsConfigPath(), "utf8"))).toEqual({
    packages: { skills: { enabled: true, disabledSkills: ["a", "巡夜"] }, pack: { enabled: false } },
  });
  // The package list goes by folder names, so b stays enabled here although the catalogue leaves
  // it out under its own name.
  expect(await listSkillPackages(projectPath)).toMatchObject([
    { name: "pack", enabled: false, skills: [{ name: "c", enabled: true }] },
    {
      name: "skills",
      enabled: true,
      skills: [
        { name: "a", enabled: false },
        { name: "b", enabled: true },
      ],
    },
  ]);

  // Takes only "a" off the list: the other skill and the whole pack stay switched off.
  setSkillEnabled("skills", "a", true);
  expect(await found()).toEqual({ a: "novel/.brimel/skills/a" });
});

it("reads manifests, and skips one that cannot be used", async () => {
  const folder = "novel/.brimel/skills";
  const manifest = { prompt: " 先听。 ", permission: "read-only", references: ["notes.md"], description: "夜戏" };
  // The byte order mark in front would make JSON.parse fail if decoding did not remove it.
  write(`${folder}/night/skill.json`, `\ufeff${JSON.stringify(manifest)}`);
  write(`${folder}/broken/skill.json`, "{");
  // Valid JSON, but the string in place of a list makes the schema refuse the manifest.
  write(`${folder}/wrong/skill.json`, JSON.stringify({ references: "notes.md" }));
  write(`${folder}/both/skill.json`, JSON.stringify({ name: "other", description: "清单里的说明" }));
  skill(`${folder}/both`, "description: |\n  正文里的说明");
  skill(`${folder}/plain`, "description: |\n  一段说明");

  const { skills } = await buildSkillCatalog(projectPath);
  // In the folder "both", "SKILL.md" wins and names no skill, so the manifest's "other" does not
  // appear. The permission "read-only" is no known word and becomes the default, and the prompt is
  // trimmed.
  expect(skills).toMatchObject([
    { name: "both", format: "directory", description: "正文里的说明" },
    {
      name: "night",
      format: "manifest",
      prompt: "先听。",
      permission: "suggest",
      assets: { references: [join(home, folder, "night", "notes.md")] },
    },
    { name: "plain" },
  ]);
  // Here the manifest's description goes first, so "both" shows a different text than in the
  // catalogue.
  const [own] = await listSkillPackages(projectPath);
  const described = own?.skills.filter(({ description }) => description).map(({ description }) => description);
  expect(described).toEqual(["清单里的说明", "夜戏", "一段说明"]);
});

it("takes no file of a project's skill from elsewhere", async () => {
  const diary = write("diary.md", "日记");
  const folder = join(projectPath, ".brimel", "skills");
  // Three ways to the same diary: an absolute path, four steps up from the skill's folder, and a
  // link inside it.
  write("novel/.brimel/skills/a/skill.json", JSON.stringify({ references: [diary, "../../../../diary.md", "b.md"] }));
  symlinkSync(diary, join(folder, "a", "b.md"));
  mkdirSync(join(folder, "c"));
  symlinkSync(diary, join(folder, "c", "SKILL.md"));
  // Skill a stays, without references. Skill c is missing altogether, because its "SKILL.md" is
  // itself a link to the outside.
  expect((await buildSkillCatalog(projectPath)).skills).toMatchObject([{ name: "a", assets: { references: [] } }]);
});

it("puts a skill into words, with the resources it registers", async () => {
  const folder = "novel/.brimel/skills/night";
  skill(folder, "name: 巡夜\ndescription: 夜戏\nallowed-tools: read_file, chapter_read");
  // Two files are called same.md; the payload names only the one below "references".
  for (const file of ["references/z.md", "references/deep/same.md", "_reference/same.md", "scripts/run.js"]) {
    write(`${folder}/${file}`);
  }
  // The map's key is the name from the header, not the folder "night".
  const loaded = (await buildSkillCatalog(projectPath)).byName.get("巡夜");
  expect(loaded && renderSkillPayload(loaded)).toBe(`# Skill: 巡夜

Description: 夜戏

Allowed tools:
- read_file
- chapter_read

Resources:
- references/deep/same.md
- references/z.md
- scripts/run.js

## Instructions

${folder}`);
});

/*
 * Times building the skill catalogue of a project whose hidden folder also holds a large history.
 * It writes 3,000 history folders and 40 skills, then compares the catalogue with merely reading
 * the 40 skill files. A catalogue that walked through the history as well would show in the time.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buildSkillCatalog } from "../packages/desktop-agent/src/skills/skill-catalogue";
import { measure } from "./measure";

const project = mkdtempSync(join(tmpdir(), "tessary-skills-bench-"));
const hidden = join(project, ".brimel");

for (let chapter = 0; chapter < 3_000; chapter++) {
  // Named like a chapter file but made as a folder, which holds the versions of that chapter.
  const versions = join(hidden, "history", "chapters", `${chapter}.md`);
  mkdirSync(versions, { recursive: true });
  writeFileSync(join(versions, "1.md"), "她推开门，雨声忽然近了。");
}
const skillFiles = Array.from({ length: 40 }, (_, at) => {
  const folder = join(hidden, "skills", `skill-${at}`);
  mkdirSync(join(folder, "references"), { recursive: true });
  writeFileSync(join(folder, "references", "notes.md"), "先听，后看。");
  const file = join(folder, "SKILL.md");
  writeFileSync(file, `---\nname: 技能${at}\ndescription: 夜戏\n---\n${"先听，后看。".repeat(500)}`);
  return file;
});

await measure(
  "skill catalogue of 40 skills beside the history of 3,000 chapters",
  async () => {
    const { skills } = await buildSkillCatalog(project);
    // Guards against a quick result that is quick because skills were left out. More than 40 are
    // accepted.
    if (skills.length < skillFiles.length) throw new Error("skills are missing");
  },
  {
    limitMs: 50,
    baseline: () => {
      for (const file of skillFiles) readFileSync(file, "utf8");
    },
  },
);

rmSync(project, { recursive: true });

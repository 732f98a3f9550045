/*
 * Gives the model access to skills: one tool loads a skill's instructions, one lists its resources
 * and one reads a resource. All three fetch the skill through the context's executor for the
 * current session, so no skill is kept here between calls. The loading tool turns failures into
 * answers that help the model pick another name; the two resource tools let them reject the call.
 * A requested path is matched against the skill's registered files before anything is read.
 */
import { isAbsolute, normalize, relative, resolve, sep } from "node:path";
import { errorMessage } from "@tessary/shared-contracts";
import { z } from "zod";
import type { SkillDefinition } from "../contracts/skill";
import type { ToolContext, ToolDefinition, ToolResult } from "../contracts/tool";
import { isSamePath } from "../files/project-key";
import { readRegularFile } from "../files/read-regular-file";
import { listSkillResourcePaths, renderSkillPayload } from "../skills/skill-payload";
import { defineTool } from "../tools/define-tool";
import { withParameters } from "../tools/with-parameters";

/**
 * The model is shown the name as required, while the check below uses a partial copy, so a call
 * without it reaches the handler.
 */
const skillParameters = z.object({
  name: z.string().describe("Exact name of the skill to load (must match an entry in Available Skills)"),
  input: z.string().optional().describe("Optional note about why this skill is being loaded"),
});

/** The run loop narrows its tools to those of the skill that stands in the reply's metadata. */
const skillTool = defineTool({
  id: "skill",
  class: "read",
  description:
    "Load a skill by exact name. Returns the full SKILL.md instructions and resource list into the conversation; continue the task using those instructions and explicit tools.",
  parameters: skillParameters,
  execute: withParameters(
    // A call without a name asks what there is.
    skillParameters.partial(),
    async ({ name }, context: ToolContext): Promise<ToolResult> => {
      // The fallback shows only when no executor is bound; otherwise a missing name goes to
      // discovery, which has its own title.
      const title = `skill: ${name ?? "(unknown)"}`;
      if (!context.skillExecutor) {
        return { title, output: "Skill loading is unavailable in this context (no runtime bound)." };
      }
      // Catches both a missing and an empty name.
      if (!name) return discoverSkills(context);
      try {
        const skill = await loadSkill(context, name);
        const { allowedTools, permission } = skill;
        const metadata = { activeSkill: { name: skill.name, allowedTools, permission } };
        return { title, output: renderSkillPayload(skill), metadata };
      } catch (error) {
        const message = errorMessage(error);
        // The choice rests on the words of the message, which loadSkill supplies when the executor
        // returns nothing. Other failures leave the list empty, so their own message is told.
        const names = message.includes("not found") ? await listNames(context) : [];
        const output = names.length > 0 ? otherSkills(name, names) : failed(name, message);
        return { title, output, metadata: { ok: false } };
      }
    },
    (error) => ({ title: "skill", output: `Error: ${z.prettifyError(error)}` }),
  ),
});

async function discoverSkills(context: ToolContext): Promise<ToolResult> {
  const title = "skill: discover";
  const names = await listNames(context);
  // Without this case the model would get a heading over an empty list.
  if (names.length === 0) {
    return { title, output: "No skill name was provided and no skills are currently loaded for this session." };
  }
  const output = [
    "No skill name was provided. Here are the available skills:",
    "",
    ...names.map((name) => `- ${name}`),
    "",
    "To invoke a skill, call this tool again with the `name` parameter set to one of the above identifiers.",
  ].join("\n");
  return { title, output };
}

/**
 * A context without an executor counts as one with no skills.
 */
const listNames = async ({ skillExecutor, sessionId }: ToolContext): Promise<string[]> =>
  (await skillExecutor?.listSkillNames(sessionId)) ?? [];

function otherSkills(wanted: string, names: readonly string[]): string {
  return [
    `Skill "${wanted}" was not found.`,
    "",
    "Available skills:",
    ...names.map((name) => `- ${name}`),
    "",
    "Please call this tool again with `name` set to one of the above.",
  ].join("\n");
}

const failed = (name: string, message: string): string => `Skill "${name}" failed to load: ${message}`;

const exactName = z.string().min(1).describe("Exact skill name");
const listParameters = z.object({ skill: exactName });
const readParameters = z.object({
  skill: exactName,
  path: z
    .string()
    .min(1)
    .describe("Resource path from the skill root, as shown by skill_resource_list or the loaded skill payload"),
});

/**
 * A failed load is not caught here, so an unknown skill rejects the call instead of giving an
 * answer with ok set to false.
 */
const skillResourceListTool = defineTool({
  id: "skill_resource_list",
  class: "read",
  description: "List resources available inside a loaded skill directory.",
  parameters: listParameters,
  execute: withParameters(
    listParameters,
    async (parameters, context: ToolContext): Promise<ToolResult> => {
      const skill = await loadSkill(context, parameters.skill);
      const paths = listSkillResourcePaths(skill).map((path) => `- ${path}`);
      // Joining an empty list gives an empty string, which the fallback replaces.
      return { title: `skill_resource_list: ${skill.name}`, output: paths.join("\n") || "(no resources)" };
    },
    (error) => ({ title: "skill_resource_list", output: `Error: ${z.prettifyError(error)}` }),
  ),
});

const skillResourceReadTool = defineTool({
  id: "skill_resource_read",
  class: "read",
  description: "Read one registered resource file from inside a skill directory.",
  parameters: readParameters,
  execute: withParameters(
    readParameters,
    async ({ skill: skillName, path }, context: ToolContext): Promise<ToolResult> => {
      const skill = await loadSkill(context, skillName);
      const file = resolveRegisteredResource(skill, path);
      // Taken from the matched file, not from the request, so "references\a.md" and
      // "references/./a.md" are both shown as "references/a.md".
      const shown = relative(skill.location, file).replaceAll("\\", "/");
      const output = (await readRegularFile(file)).toString("utf8");
      return { title: `skill_resource_read: ${skill.name}/${shown}`, output };
    },
    (error) => ({ title: "skill_resource_read", output: `Error: ${z.prettifyError(error)}` }),
  ),
});

/**
 * Turns a missing executor and a missing skill into the same error. Keep "not found" in its text:
 * the loading tool looks for these words before it offers other names.
 */
async function loadSkill({ skillExecutor, sessionId }: ToolContext, skillName: string): Promise<SkillDefinition> {
  const skill = await skillExecutor?.loadSkill(sessionId, skillName);
  if (!skill) throw new Error(`skill "${skillName}" not found`);
  return skill;
}

/** Only what the skill registers can be read, however the path is written. */
export function resolveRegisteredResource(skill: SkillDefinition, requestedPath: string): string {
  const { name, location, assets } = skill;
  // Backslashes become the platform's separator first, so that normalizing can resolve each step:
  // "references/../references/./a.md" becomes "references/a.md".
  const path = normalize(requestedPath.replaceAll("\\", sep));
  // Normalizing moves steps that leave the folder to the front, so the first segment is enough to
  // find them. Comparing a whole segment leaves a name such as "..a" alone.
  const isWithin = !isAbsolute(requestedPath) && path.split(sep)[0] !== "..";
  const registered = [...assets.references, ...assets.scripts, ...assets.assets];
  // Returns the registered entry itself, not the path built from the request.
  const file = isWithin && registered.find((resource) => isSamePath(resource, resolve(location, path)));
  // A path outside the skill and an unregistered one inside it get the same message.
  if (!file) throw new Error(`"${requestedPath}" is not a registered resource for skill "${name}"`);
  return file;
}

/** Loading a skill and its resources. */
export const skillTools: readonly ToolDefinition[] = [skillTool, skillResourceListTool, skillResourceReadTool];

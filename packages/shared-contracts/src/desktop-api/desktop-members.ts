import { agentSessionsMembers } from "./members/agent-sessions";
import { applicationMembers } from "./members/application";
import { assetLibraryMembers } from "./members/asset-library";
import { authorProfileMembers } from "./members/author-profile";
import { chapterChainMembers } from "./members/chapter-chain";
import { commandLineAgentMembers } from "./members/command-line-agent";
import { craftMembers } from "./members/craft";
import { creativeFieldsMembers } from "./members/creative-fields";
import { deconstructionMembers } from "./members/deconstruction";
import { materialsMembers } from "./members/materials";
import { modelsMembers } from "./members/models";
import { projectsMembers } from "./members/projects";
import { proseLintMembers } from "./members/prose-lint";
import { researchMembers } from "./members/research";
import { settingDocumentsMembers } from "./members/setting-documents";
import { settingsMembers } from "./members/settings";
import { storyIndexMembers } from "./members/story-index";
import { storySyncMembers } from "./members/story-sync";
import { taskRecordsMembers } from "./members/task-records";
import { versionsMembers } from "./members/versions";
import { windowMembers } from "./members/window";
import { worldStateMembers } from "./members/world-state";

/**
 * Everything that pages and main process say to each other: member of the desktop API, its channel, arguments and
 * reply. The pages' object, the main process's typed handlers and the test that the two agree come from this table,
 * which only joins what the subjects say in `members`. `unknown` marks a record whose subject is not built yet.
 */
export const desktopMembers = {
  ...agentSessionsMembers,
  ...applicationMembers,
  ...assetLibraryMembers,
  ...authorProfileMembers,
  ...chapterChainMembers,
  ...commandLineAgentMembers,
  ...craftMembers,
  ...creativeFieldsMembers,
  ...deconstructionMembers,
  ...materialsMembers,
  ...modelsMembers,
  ...projectsMembers,
  ...proseLintMembers,
  ...researchMembers,
  ...settingDocumentsMembers,
  ...settingsMembers,
  ...storyIndexMembers,
  ...storySyncMembers,
  ...taskRecordsMembers,
  ...versionsMembers,
  ...windowMembers,
  ...worldStateMembers,
};

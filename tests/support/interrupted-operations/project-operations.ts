/*
 * Starts the application on an in-memory platform over a real home folder and carries out the one
 * project operation that the arguments name. The projects root is set first, and the process exits
 * as soon as the operation has settled.
 */
import { join } from "node:path";
import { createMemoryPlatform } from "@tessary/desktop-host";
import { createApplication } from "../../../apps/desktop/shell/main/application/start-up/application";
import { createRecordedLog } from "../recorded-log";

// A process of its own, which a test ends in the middle of one of these.

const [home = "", operation, version = ""] = process.argv.slice(2);
const root = join(home, "Documents", "Tessary");
const { projectLifecycle, gitVersioning, allowedPaths } = createApplication({
  platform: createMemoryPlatform({ facts: { userDataDir: home, documentsDir: join(home, "Documents") } }),
  log: createRecordedLog().log,
  home,
  smokeMode: false,
  isOnlyInstance: true,
  textThreadProgram: "",
  updateRepository: "",
  pages: { kind: "bundle", dir: home, policy: "" },
  bridge: "",
});
allowedPaths.initProjectsRoot(join(home, "Documents"));
/**
 * The project must be in place beforehand, and so must the version or branch that is asked for.
 */
const project = join(root, "雨夜");
if (operation === "duplicate") await projectLifecycle.duplicateProject(project, "断桥");
if (operation === "rename") await projectLifecycle.renameProject(project, "长明");
if (operation === "restore") await gitVersioning.restoreVersion(project, version, "恢复");
if (operation === "switch") await gitVersioning.checkoutBranch(project, "旧稿");
// Exits explicitly, as a started application may hold handles that keep the process alive.
process.exit();

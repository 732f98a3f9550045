import { AgyBridgeConsentDialog } from "./bridge-consent-dialog/bridge-consent-dialog";
import { CommandPalette } from "./command-palette/command-palette";
import { StyleInputDialog } from "./style-input-dialog/style-input-dialog";
import { OpenDialogs } from "./top-bar/open-dialogs";
import { WorkspaceLayout } from "./workspace/workspace-layout";

/** All that the first screen does without: the workspace, and what opens above every page. */
export function Workbench({ showsWorkspace }: { showsWorkspace: boolean }) {
  return (
    <>
      {showsWorkspace && <WorkspaceLayout />}
      <OpenDialogs />
      <StyleInputDialog />
      <AgyBridgeConsentDialog />
      <CommandPalette />
    </>
  );
}

import { errorMessage } from "@tessary/shared-contracts";
import type { AppStore } from "../../store/app-store";
import type { DocumentProposal } from "../records";

/** The main process applies the proposal to what the document holds by now. */
export async function applyDocument(
  desktop: AppStore["desktop"],
  projectPath: string,
  proposal: DocumentProposal,
): Promise<{ ok: true } | { ok: false; reason?: string }> {
  try {
    if (proposal.kind === "profile") return await desktop.applyAuthorProfileNote({ note: proposal.note });
    const { settingId, actions } = proposal;
    return await desktop.acceptSettingMdPatch({ projectPath, settingId, actions });
  } catch (error) {
    return { ok: false, reason: errorMessage(error) };
  }
}

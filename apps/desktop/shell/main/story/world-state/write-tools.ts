/*
 * Builds two tools that store a slice of world state with its patches, alike but for their id and
 * the source they record. A call reads cards and episodes from the project document, settles which
 * ids the subjects go by, inserts the slice and then tells the windows. Trouble with reading the
 * document or telling the windows is logged and the call goes on; an error from settling the ids
 * or inserting leaves `work` and is for `worldTool` to deal with.
 */
import {
  type AssetCard,
  type EpisodeOutline,
  errorMessage,
  type WorldChangedEvent,
  type WorldPatchSource,
  writeWorldStateRequestSchema,
} from "@tessary/shared-contracts";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import type { ProjectDocuments } from "../../workspace/project-document/project-documents";
import type { ToolHandler } from "../../workspace/tool-calls/tool-handler";
import { parseEpisodeIdFromSliceId } from "./slice-episodes";
import { type WorldToolNeeds, worldTool } from "./world-tool";

export interface WorldWriteNeeds extends WorldToolNeeds {
  projectDocuments: Pick<ProjectDocuments, "readAhead" | "loadProject">;
  channels: Pick<DesktopChannels, "push">;
}

export function createWorldWriteTools(needs: WorldWriteNeeds): [toolId: string, handler: ToolHandler][] {
  return [
    createWriteTool(needs, "write_world_events", "derived"),
    createWriteTool(needs, "amend_world_state", "amendment"),
  ];
}

const SOURCE_NAMES: Readonly<Record<WorldPatchSource, string>> = { derived: "派生", amendment: "修补" };

function createWriteTool(
  needs: WorldWriteNeeds,
  toolId: string,
  source: WorldPatchSource,
): [toolId: string, handler: ToolHandler] {
  const { worldStore, log } = needs;
  return worldTool(needs, {
    toolId,
    parameters: writeWorldStateRequestSchema,
    failure: { output: "写入失败", reason: "write_failed", warning: `${toolId} write failed` },
    subject: ({ slice }) => ({ sliceId: slice.id }),
    async work({ slice, patches, subjects }, { projectId, projectDir }) {
      const { cards, episodes } = await readPlan(needs, projectDir);
      // Comes before the insert, because the patches and subjects stored below are the resolved
      // ones and not those of the request.
      const resolved = worldStore.resolveWorldSubjectIdentity(projectId, subjects, patches, cards);
      const { remaps, reusedCount } = resolved;
      if (remaps.length > 0) log.info({ projectId, toolId, remaps }, "world subjects found under other ids");
      // An episode id given on the slice wins; the slice id is parsed only when there is none.
      const episodeId = slice.episodeId ?? parseEpisodeIdFromSliceId(slice.id);
      // Stays undefined when no outline has this id, as after a failed read of the document. The
      // slice is written either way.
      const episodeIndex = episodes.find(({ id }) => id === episodeId)?.index;
      worldStore.insertWorldSlice(projectId, { ...slice, episodeIndex }, resolved.patches, resolved.subjects, source);

      const { id: sliceId, storyTime } = slice;
      // Taken after the ids are settled, so windows hear the ids that were stored. Patches on a, a
      // and b give [a, b].
      const subjectIds = [...new Set(resolved.patches.map(({ subjectId }) => subjectId))];
      sendWorldChanged(needs, {
        projectId,
        kind: source === "derived" ? "slice-written" : "amendment",
        sliceT: storyTime,
        ...(subjectIds.length > 0 && { subjectIds }),
      });
      // These count what the request held, while `subjectIds` above counts nothing twice: three
      // patches on one subject are reported as three.
      const counts = { patchCount: patches.length, subjectCount: subjects.length };
      return {
        title: `${toolId}: ${sliceId}`,
        output: `已写入 ${counts.patchCount} 条${SOURCE_NAMES[source]} patch（slice=${sliceId}, subject 登记数=${counts.subjectCount}）。`,
        metadata: {
          ok: true,
          sliceId,
          storyTime,
          ...counts,
          source,
          subjectRemaps: remaps,
          subjectReusedCount: reusedCount,
        },
      };
    },
  });
}

/** Empty when the document cannot be read: the world state is written all the same. */
async function readPlan(
  { projectDocuments, log }: WorldWriteNeeds,
  projectDir: string,
): Promise<{ cards: readonly AssetCard[]; episodes: readonly EpisodeOutline[] }> {
  try {
    // `loadProject` answers without a promise, so the reading that can be waited for is done
    // first.
    await projectDocuments.readAhead(projectDir);
    const { asset_cards: cards = [], episode_outlines } = projectDocuments.loadProject(projectDir) ?? {};
    return { cards, episodes: episode_outlines ?? [] };
  } catch (error) {
    log.warn({ projectDir, err: errorMessage(error) }, "world subjects are written without their cards");
    return { cards: [], episodes: [] };
  }
}

/** Tells every window. The write stands already, whoever hears of it. */
function sendWorldChanged({ channels, log }: WorldWriteNeeds, event: WorldChangedEvent): void {
  // An error let through here would reject `work` after the slice is stored, and the call would
  // count as failed.
  try {
    channels.push("world:changed", event);
  } catch (error) {
    log.warn(
      { err: errorMessage(error), event },
      "world:changed broadcast failed - continuing (best-effort, write already committed)",
    );
  }
}

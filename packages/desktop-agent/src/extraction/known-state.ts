import { worldSubjectSlug } from "@tessary/shared-contracts";
import { DRAFT_KEY, resolveEpisodeId } from "../chapter-chain/artifact-keys";
import { castStates } from "../chapter-chain/brief/cast-states";
import { cardsNamedIn } from "../chapter-chain/brief/chapter-cast";
import { chapterStoryTimes } from "../chapter-chain/chapter-story-times";
import { resolveEpisodeIndex } from "../chapter-chain/episode-order";
import { readSceneGraph } from "../chapter-chain/story-artifacts";
import { fetchWorldStateSnapshotsViaTool } from "../chapter-chain/story-reads/world-reads";
import type { RunSnapshot } from "../contracts/chapter-chain";

/** More people than a chapter changes. */
const MOST_SUBJECTS = 16;

const readings = new WeakMap<object, Promise<string>>();

/** Read once for each text: the five extractors follow one another, and nothing is written in between. */
export function knownStateBefore(run: RunSnapshot): Promise<string> {
  const draft = run.artifacts[DRAFT_KEY];
  if (typeof draft !== "object" || draft === null) return Promise.resolve("");
  const reading = readings.get(draft) ?? readKnownState(run);
  readings.set(draft, reading);
  return reading;
}

/** What the ledger holds of those in the text when the chapter begins, so that one fact keeps one path through the book. */
async function readKnownState({ artifacts, projectPath }: RunSnapshot): Promise<string> {
  const { scene_graph, episode_outlines, asset_cards, chapter_brief_input } = artifacts;
  const text = JSON.stringify(artifacts[DRAFT_KEY]);
  const episodeId = resolveEpisodeId(chapter_brief_input);
  const { min } = chapterStoryTimes(readSceneGraph(scene_graph), episode_outlines, episodeId);
  const named = cardsNamedIn(text, asset_cards).slice(0, MOST_SUBJECTS);
  const [snapshot] =
    (await fetchWorldStateSnapshotsViaTool(projectPath, [min], {
      subjectIds: named,
      // Whoever has no card is found among those that changed last.
      subjectCap: 2 * MOST_SUBJECTS,
      before: resolveEpisodeIndex(episode_outlines, episodeId),
    })) ?? [];
  if (!snapshot) return "";
  return castStates(snapshot, asset_cards, text)
    .subjects.flatMap(({ subjectId, name = worldSubjectSlug(subjectId), state }) =>
      named.includes(subjectId) || text.includes(name) ? `${name} ${JSON.stringify(state)}` : [],
    )
    .join("\n");
}

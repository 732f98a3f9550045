import { namedCards, namedEpisodes, type ProjectDocument } from "@tessary/shared-contracts";

/** Whether a tool's answers speak of people, places, things and chapters by id alone. */
export const speaksInIds = (toolId: string): boolean =>
  /^(?:query|find|build)_|^get_entry$|^(?:scene_graph|info_release_map)_read$/.test(toolId);

/** What stands where an id could: between white space, quotes and the punctuation of both languages. */
const WORDS = /[^\s"'`,;()[\]{}<>，。、；：“”（）【】·@]+/g;

/** Ends an answer with the names of what it has only the ids of. Empty where it says them all. */
export function nameLegend(output: string, document: ProjectDocument | null): string {
  const words = new Set(output.match(WORDS)?.map((word) => word.replace(/^subject:\/\/|:$/g, "")));
  const named = [...namedCards(document?.asset_cards), ...namedEpisodes(document ?? {})];
  const unsaid = named.flatMap(({ id, names: [name = id] }) => {
    const isSaid = !words.has(id) || output.includes(name) || output.includes(`${id}（第`);
    return isSaid ? [] : [`${id} ${name}`];
  });
  return unsaid.length > 0 ? `\n（编号对应的名字：${unsaid.join("、")}）` : "";
}

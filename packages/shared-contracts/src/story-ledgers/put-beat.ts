/**
 * Puts a beat into the list: in the place of the first one that has its id or tells the same, or at the end.
 * The id of the place stays, whatever id the new beat came with.
 */
export function putBeat<Beat extends { id: string }>(
  beats: Beat[],
  beat: Beat,
  tellsTheSame: (other: Beat) => boolean,
): void {
  const at = beats.findIndex((other) => other.id === beat.id || tellsTheSame(other));
  const replaced = beats[at];
  if (replaced) beats[at] = { ...beat, id: replaced.id };
  else beats.push(beat);
}

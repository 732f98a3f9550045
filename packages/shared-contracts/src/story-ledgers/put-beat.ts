/**
 * Puts a beat in the place of the first one that has its id or tells the same, or appends it.
 * The id of the place stays, whatever id the new beat came with.
 */
export function putBeat<Beat extends { id: string }>(
  beats: readonly Beat[],
  beat: Beat,
  tellsTheSame: (other: Beat) => boolean,
): Beat[] {
  const at = beats.findIndex((other) => other.id === beat.id || tellsTheSame(other));
  const replaced = beats[at];
  return replaced ? beats.with(at, { ...beat, id: replaced.id }) : [...beats, beat];
}

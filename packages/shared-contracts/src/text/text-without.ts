/** What is left of a text without some characters, and where in the text each of the others stands; by code unit. */
export function textWithout(text: string, leftOut: RegExp): { kept: string; places: number[] } {
  const places: number[] = [];
  let kept = "";
  for (let at = 0; at < text.length; at++) {
    const character = text.charAt(at);
    if (leftOut.test(character)) continue;
    kept += character;
    places.push(at);
  }
  return { kept, places };
}

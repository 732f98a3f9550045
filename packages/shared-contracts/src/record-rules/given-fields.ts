/** The fields of a change that carry a value. One that is spelled out as undefined counts as not given. */
export function givenFields<Change extends object>(change: Change): Change {
  // Leaving out undefined fields keeps the type: each of them was optional or could not have been undefined.
  return Object.fromEntries(Object.entries(change).filter(([, value]) => value !== undefined)) as Change;
}

/**
 * A vector of unit length for a text: the same for the same text, and closer the more pairs of neighbouring characters
 * two texts share. Single characters count a little, so that short texts are comparable too.
 */
export function textVector(text: string, dimensions: number): number[] {
  const vector = new Float64Array(dimensions);
  let previous = 0;
  for (let at = 0; at < text.length; at++) {
    const unit = text.charCodeAt(at);
    if (unit <= 0x20 || (unit >= 0x3000 && unit <= 0x303f) || unit >= 0xff00) {
      previous = 0;
      continue;
    }
    addFeature(vector, unit, 0.3);
    if (previous) addFeature(vector, previous * 0x10000 + unit, 1);
    previous = unit;
  }
  const length = Math.hypot(...vector);
  if (length === 0) vector[0] = 1;
  return Array.from(vector, (value) => Math.round((value / (length || 1)) * 1e6) / 1e6);
}

export function similarity(a: readonly number[], b: readonly number[]): number {
  return a.reduce((sum, value, index) => sum + value * (b[index] ?? 0), 0);
}

/** Each feature moves two coordinates, up or down, which keeps different texts apart even in few dimensions. */
function addFeature(vector: Float64Array, feature: number, weight: number): void {
  for (const salt of [0x9e3779b1, 0x85ebca6b]) {
    let hash = Math.imul((feature ^ (feature / 0x10000)) >>> 0, salt) ^ Math.imul(feature % 0x10000, 0x27d4eb2f);
    hash = Math.imul(hash ^ (hash >>> 15), 0x2c1b3c6d);
    hash ^= hash >>> 13;
    const at = (hash >>> 1) % vector.length;
    vector[at] = (vector[at] ?? 0) + (hash & 1 ? weight : -weight);
  }
}

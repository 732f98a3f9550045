/** Of two presets that are equally near, the smaller one. They are given in rising order. */
export function nearestPreset(value: number, presets: readonly number[]): number | undefined {
  // Scales are fractions, whose differences are a little off.
  const distance = (preset: number) => Math.round(Math.abs(preset - value) * 1e6);
  const least = Math.min(...presets.map(distance));
  return presets.find((preset) => distance(preset) === least);
}

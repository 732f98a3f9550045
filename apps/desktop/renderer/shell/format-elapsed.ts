/** "59s", "12m05s", "60m00s". */
export function formatElapsedMs(elapsedMs: number): string {
  // 725,400 ms gives 725 whole seconds, hence 12 minutes and 5 seconds: "12m05s".
  const seconds = Math.floor(Math.max(0, elapsedMs) / 1000);
  if (seconds < 60) return `${seconds}s`;
  return `${Math.floor(seconds / 60)}m${String(seconds % 60).padStart(2, "0")}s`;
}

import { openWorldLedger } from "../world-ledger";

// A process of its own, which ends between two slices of a chapter.

const [home = "", chapter = ""] = process.argv.slice(2);
let slices = 0;
await openWorldLedger(home).mergeChapter("ep1", JSON.parse(chapter), () => {
  if (++slices === 2) process.kill(process.pid, "SIGKILL");
});

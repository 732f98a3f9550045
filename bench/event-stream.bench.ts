import { SseFramer } from "../packages/model-protocols/src/transport/event-stream-framer";
import { measure } from "./measure";

/** As the network brings them. A picture comes on one line. */
const pieces = Array.from({ length: 1280 }, () => "x".repeat(16 * 1024));

await measure(
  "one event of 20 MB in pieces",
  () => {
    const framer = new SseFramer();
    for (const piece of ["data: ", ...pieces, "\n\n"]) framer.push(piece, () => undefined);
  },
  { limitMs: 200, baseline: () => pieces.join("").indexOf("\n") },
);

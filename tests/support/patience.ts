import { vi } from "vitest";

/** As long as `expect.poll` waits: the library's own second is too short for a busy machine. */
const LIMIT_MS = 20_000;

const { waitFor } = vi;
vi.waitFor = (callback, options = LIMIT_MS) => waitFor(callback, options);

import { config } from "zod";

// The pages' security policy forbids compiled validators. This has to run before the first schema is made.
config({ jitless: true });

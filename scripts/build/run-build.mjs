import { buildApplication } from "./application.mjs";

// Tests start the build too, and theirs is another environment.
process.env.NODE_ENV = "production";
await buildApplication();

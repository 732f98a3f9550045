// Starts the built application without a screen and with a port for the tests to drive its window.
// The folder with the pages and their bridge can be another than the application's own.
import { startDesktop } from "../../apps/desktop/dist/main/start-desktop.js";

await startDesktop({
  buildDir: process.argv[2],
  headless: true,
  extraBrowserFlags: ["--remote-debugging-port=0"],
});

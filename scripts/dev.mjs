// `npm run dev`: the development build. Its pages reload in the window as they are saved.
// `npm run dev -- kit` opens the window on kit.html, which shows the controls of all pages.
import "./setup/check-node.mjs";
import { pathToFileURL } from "node:url";
import { ensureBrowser } from "./setup/ensure-browser.mjs";
import { inTurn } from "./setup/in-turn.mjs";
import { installPackages } from "./setup/install-packages.mjs";

await inTurn(installPackages);
const { createServer } = await import("vite");
const { buildForDevelopment, pages } = await import("./build/application.mjs");

const buildDir = pathToFileURL(await buildForDevelopment());
await ensureBrowser(buildDir);
const server = await createServer({ ...pages, server: { host: "127.0.0.1" } });
await server.listen();
const [page] = process.argv.slice(2);
process.env.BRIMEL_DEV_SERVER = new URL(page ? `${page}.html` : "", server.resolvedUrls.local[0]).href;
await import(new URL("main/main.js", buildDir).href);

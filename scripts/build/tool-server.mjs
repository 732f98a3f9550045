// The tool server of the command-line agent: one file that needs no other, because the agent starts it.
import { fileURLToPath } from "node:url";
import { build } from "vite";

const desktop = fileURLToPath(new URL("../../apps/desktop/", import.meta.url));

/** Writes `mcpServer.js` into the folder. */
export async function buildToolServer(outDir) {
  await build({
    configFile: false,
    logLevel: "warn",
    root: desktop,
    ssr: { noExternal: true },
    build: {
      ssr: true,
      outDir,
      emptyOutDir: true,
      target: "node20",
      rollupOptions: {
        input: { mcpServer: `${desktop}agy-bridge/mcp-server.ts` },
        output: { entryFileNames: "[name].js" },
      },
    },
  });
}

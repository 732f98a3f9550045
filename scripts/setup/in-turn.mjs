import { createHash } from "node:crypto";
import { rmSync } from "node:fs";
import { createConnection, createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";

/**
 * Two starts from one folder would install and build over each other, so the second waits for the first. Its sign is a
 * socket, which the system drops with the process; only the socket's name can stay behind.
 */
export async function inTurn(work, folder = import.meta.url) {
  const name = createHash("sha256").update(`${process.getuid?.()}\n${folder}`).digest("hex").slice(0, 16);
  const address = process.platform === "win32" ? `\\\\.\\pipe\\tessary-${name}` : join(tmpdir(), `tessary-${name}`);
  const endTurn = await takeTurn(address);
  try {
    await work();
  } finally {
    endTurn();
  }
}

async function takeTurn(address) {
  for (;;) {
    const endTurn = await listen(address);
    if (endTurn) return endTurn;
    const wasThere = await waitForEnd(address);
    if (!wasThere) rmSync(address, { force: true });
  }
}

function listen(address) {
  return new Promise((resolve, reject) => {
    const waiting = new Set();
    const server = createServer((caller) => waiting.add(caller.on("error", () => caller.destroy())));
    const endTurn = () => {
      server.close();
      for (const caller of waiting) caller.destroy();
    };
    server.on("error", (error) => (error.code === "EADDRINUSE" ? resolve(undefined) : reject(error)));
    server.listen(address, () => resolve(endTurn));
  });
}

function waitForEnd(address) {
  return new Promise((resolve) => {
    let wasThere = false;
    const line = createConnection(address, () => {
      wasThere = true;
      console.log("Tessary is being prepared already. Waiting for it …");
    });
    line.on("error", () => line.destroy()).on("close", () => resolve(wasThere));
  });
}

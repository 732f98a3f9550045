import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { createAllowedOrigins } from "../../apps/desktop/shell/research-network/allowed-origins";
import { createConnections } from "../../apps/desktop/shell/research-network/connections";
import { createNetFetch } from "../../apps/desktop/shell/research-network/research-fetch";

/** A text is sent as a page, a number as a status. */
export type PageAnswer = string | number | RequestListener;

/** A server in place of the web, and the way on which research reaches it. What nobody answers is not found. */
export async function startPageServer(answers: Record<string, PageAnswer>) {
  const visits: string[] = [];
  const server = createServer((request, response) => {
    const path = decodeURIComponent(request.url ?? "");
    visits.push(path);
    const answer = answers[path] ?? 404;
    if (typeof answer === "function") answer(request, response);
    else if (typeof answer === "number") response.writeHead(answer).end();
    else response.writeHead(200, { "content-type": "text/html; charset=utf-8" }).end(answer);
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const connections = createConnections({ info: () => undefined });
  await connections.setProxy("direct");
  return {
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    /** The paths asked for, in order and readable. */
    visits,
    netFetch: createNetFetch({ connections, allowedOrigins: createAllowedOrigins(() => ["127.0.0.1"]) }),
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}

import type { Server } from "node:http";

/** Answers the address once the server can be reached, on this computer only. */
export async function listen(server: Server, port: number): Promise<string> {
  await new Promise<void>((resolve, reject) => {
    server.once("error", reject);
    server.listen(port, "127.0.0.1", resolve);
  });
  const address = server.address();
  return `http://127.0.0.1:${address && typeof address === "object" ? address.port : port}`;
}

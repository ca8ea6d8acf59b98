import { UsageActivePing, UsageDailyPing } from "@quillmere/schema/usage.ts";

/** Takes the anonymous counts, and refuses what the contract does not name. */
export class UsageEndpoint {
  readonly active: UsageActivePing[] = [];
  readonly daily: UsageDailyPing[] = [];

  async answer(request: Request): Promise<Response | undefined> {
    if (request.method !== "POST") return undefined;
    switch (new URL(request.url).pathname) {
      case "/v1/usage/active":
        return keep(UsageActivePing.safeParse(await request.json()).data, this.active);
      case "/v1/usage/daily":
        return keep(UsageDailyPing.safeParse(await request.json()).data, this.daily);
      default:
        return undefined;
    }
  }
}

function keep<Ping>(ping: Ping | undefined, kept: Ping[]): Response {
  if (!ping) return new Response(null, { status: 400 });
  kept.push(ping);
  return new Response(null, { status: 204 });
}

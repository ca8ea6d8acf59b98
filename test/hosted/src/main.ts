/*
 * Starts the hosted service for local development, fills its directory with two people, two
 * workspaces and a local team, and keeps it running until a signal stops it.
 */
import { HostedService } from "./service.ts";

/** A fixed port, so that the address in a developer's `client.json` stays right. */
const port = Number(process.env.PORT ?? 51_800);

const service = await HostedService.start({ port, hasRelay: true, env: process.env });
const ana = service.directory.addPerson("Ana Lindqvist");
const ben = service.directory.addPerson("Ben Okafor");
service.directory.addWorkspace("Harbor", [ana, ben], { githubOwners: ["harbor"] });
service.directory.addWorkspace("Pier Works", [ana]);
service.directory.addWorkspace("Lighthouse", [ana, ben], { isLocalTeam: true });

console.log(`The hosted service answers at ${service.url}`);

/**
 * The process exits even when stop fails, because finally runs in both cases.
 */
const end = () => void service.stop().finally(() => process.exit());
process.once("SIGINT", end).once("SIGTERM", end);

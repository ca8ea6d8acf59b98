/*
 * Serves a settings page with two forms and takes the posts of both at the same address. Each
 * request first builds a list of person and workspace pairs from the directory. A post picks a
 * pair by its index, gets a backend context for it, and then either calls authorize for Jira or
 * appends GitHub events through connect. The page is rendered after a post too, with a status line
 * added. No state is kept here between requests, so an index in a form holds good only while the
 * directory yields the same pairs in the same order.
 */
import { escapeHtml } from "@quillmere/auth-client/result-page.ts";
import type { MainContext } from "@quillmere/backend/context.ts";
import type { Directory, Person, Workspace } from "./directory.ts";

export type ContextOf = (person: Person, workspace: Workspace) => Promise<MainContext>;

interface PageOptions {
  directory: Directory;
  contextOf: ContextOf;
  /** Connects a tracker as its own consent screen does. */
  authorize: (context: MainContext, provider: string, access: "read" | "write") => Promise<void>;
}

/**
 * The page of the web app where GitHub and trackers are connected. In place of GitHub's own screen it asks
 * for the names of the repositories, in place of Jira's for what Quillmere may do.
 */
export async function integrationsPage(
  request: Request,
  { directory, contextOf, authorize }: PageOptions,
): Promise<Response | undefined> {
  // Other paths get undefined instead of a 404, so the caller can tell that the request was not
  // for this page.
  if (new URL(request.url).pathname !== "/settings/integrations") return undefined;
  const places = directory.workspaces
    .filter(({ isLocalTeam }) => !isLocalTeam)
    .flatMap((workspace) =>
      workspace.members.flatMap(({ userId }) => {
        // A member whom the directory does not know is dropped here, before the indexes are given
        // out, so the options have no gaps.
        const person = directory.person(userId);
        return person ? [{ person, workspace }] : [];
      }),
    );
  let said = "";
  if (request.method === "POST") {
    const form = new URLSearchParams(await request.text());
    const place = places[Number(form.get("place"))];
    const access = form.get("access");
    // Splitting an empty text gives one empty string, which the filter removes; so do leading and
    // trailing blanks.
    const names = (form.get("repositories") ?? "").split(/\s+/).filter(Boolean);
    const context = place && (await contextOf(place.person, place.workspace));
    // Only the Jira form has an access field, and that tells the two posts apart. Any value but
    // "write" counts as "read".
    if (context && access) await authorize(context, "jira", access === "write" ? "write" : "read");
    else if (context) await connect(context, place.person, names);
    said = `<p role="status">Connected ${escapeHtml(access ? "Jira" : names.join(", "))}.</p>`;
  }
  const options = places.map(
    ({ person, workspace }, at) =>
      `<option value="${at}">${escapeHtml(person.name)} in ${escapeHtml(workspace.name)}</option>`,
  );
  const page = `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>Integrations</title>
<style>body { font: 15px system-ui; max-width: 24rem; margin: 4rem auto; } textarea { width: 100% }</style>
<h1>Connect GitHub</h1>
${said}
<form method="post">
<p><select name="place" aria-label="Who connects">${options.join("")}</select></p>
<p><textarea name="repositories" rows="4" aria-label="Repositories" placeholder="harbor/ledger"></textarea></p>
<p><button>Connect</button></p>
</form>
<h1>Connect Jira</h1>
<form method="post">
<p><select name="place" aria-label="Who connects Jira">${options.join("")}</select></p>
<p><select name="access" aria-label="What Quillmere may do">
<option value="read">Read issues</option><option value="write">Read and write issues</option>
</select></p>
<p><button>Connect Jira</button></p>
</form>
</html>`;
  return new Response(page, { headers: { "content-type": "text/html; charset=utf-8" } });
}

async function connect(
  { append }: MainContext,
  person: Person,
  fullNames: readonly string[],
): Promise<void> {
  // Makes a login from the display name: "Ana Lindqvist" becomes "analindqvist".
  const connectedByLogin = person.name.toLowerCase().replaceAll(/\W/g, "");
  // One installation per owner, in order of first mention: "harbor/ledger harbor/web pier/site"
  // gives harbor the id 1 and pier the id 2.
  const owners = [...new Set(fullNames.map((name) => name.split("/", 1)[0] ?? ""))];
  for (const [at, login] of owners.entries()) {
    await append("quillmere.github.installation_connected", {
      installationId: at + 1,
      account: { login, type: "Organization" },
      contents: "write",
      connectedByLogin,
    });
  }
  // Runs after the loop above has finished, so the installation events come before those of the
  // repositories.
  for (const [at, fullName] of fullNames.entries()) {
    await append("quillmere.github.repository_connected", {
      fullName,
      repositoryId: at + 1,
      installationId: 1,
      private: true,
      via: "installation",
      connectedByLogin,
    });
  }
}

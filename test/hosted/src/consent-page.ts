import { escapeHtml } from "@quillmere/auth-client/result-page.ts";
import type { Directory, Person } from "./directory.ts";

const CARRIED = ["client_id", "redirect_uri", "state", "code_challenge", "code_challenge_method"];

/** Asks who signs in, for which workspace, and whether the app may know. */
export function consentPage(request: URLSearchParams, directory: Directory): string {
  const carried = CARRIED.map(
    (name) => `<input type="hidden" name="${name}" value="${escapeHtml(request.get(name) ?? "")}">`,
  );
  const people = directory.people.map((person, place) => choiceOf(person, place === 0, directory));
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>Sign in</title>
<style>
  body { font: 15px system-ui; max-width: 24rem; margin: 4rem auto; }
  p { display: flex; justify-content: space-between; gap: 1rem; }
</style>
<h1>Sign in to Quillmere</h1>
<form method="post" action="/oauth/authorize">
${carried.join("\n")}
${people.join("\n")}
<p>
  <button name="decision" value="allow">Allow</button>
  <button name="decision" value="deny">Deny</button>
</p>
</form>
</html>`;
}

function choiceOf({ userId, name }: Person, isFirst: boolean, directory: Directory): string {
  const workspaces = directory
    .workspacesOf(userId)
    .filter(({ isLocalTeam }) => !isLocalTeam)
    .map(
      (workspace) => `<option value="${workspace.orgId}">${escapeHtml(workspace.name)}</option>`,
    );
  return `<p>
  <label><input type="radio" name="person" value="${userId}"${isFirst ? " checked" : ""}> ${escapeHtml(name)}</label>
  <select name="workspace-${userId}" aria-label="Workspace of ${escapeHtml(name)}">${workspaces.join("")}</select>
</p>`;
}

import { plural } from "@quillmere/schema/words.ts";
import { SettingsAgents } from "@quillmere/ui/settings/agent-roster.tsx";
import { SettingsMembers } from "@quillmere/ui/settings/people-roster.tsx";
import { SectionData } from "@quillmere/ui/settings/section-data.tsx";
import {
  SettingsLinkRow,
  SettingsRow,
  SettingsRows,
  SettingsSectionBlock,
} from "@quillmere/ui/settings/settings-rows.tsx";
import { useApi, useNavigate, useShell } from "../../shell/shell-context.ts";
import { useSection } from "./use-section.ts";

/** The hosted workspace in short, with the ways to the lists behind the counts. */
export function Overview() {
  const api = useApi();
  const { workspace } = useShell();
  const summary = useSection("overview", () => api.query("settings.summary"));
  return (
    <SectionData from={summary} title="Workspace">
      {({ people, agents }) => (
        <SettingsSectionBlock title="Workspace" detail="Who and what can work here.">
          <SettingsRows>
            <SettingsRow title="Name">{workspace.name ?? "Not named yet"}</SettingsRow>
            <SettingsLinkRow
              href="/settings/people"
              title="People"
              detail={plural(people, "member")}
            />
            <SettingsLinkRow
              href="/settings/agents"
              title="Agents"
              detail={agents === 0 ? "None seen yet" : `${agents} seen working here`}
            />
          </SettingsRows>
        </SettingsSectionBlock>
      )}
    </SectionData>
  );
}

export function People() {
  const api = useApi();
  const navigate = useNavigate();
  const people = useSection("people", () => api.query("people.list"));
  return (
    <SectionData from={people} title="Members">
      {(listed) => (
        <SettingsMembers
          people={listed}
          onInvite={() => navigate({ kind: "people" })}
          inviteNote="Invitations are sent from People, in this app."
        />
      )}
    </SectionData>
  );
}

export function Agents() {
  const api = useApi();
  const agents = useSection("agents", () => api.query("agents.list"));
  return (
    <SectionData from={agents} title="Agents">
      {(listed) => <SettingsAgents agents={listed} />}
    </SectionData>
  );
}

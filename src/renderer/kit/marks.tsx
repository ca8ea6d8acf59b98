import { PRIORITY_ORDER, STATUS_CATEGORY_ORDER } from "@quillmere/schema/issues.ts";
import { PriorityIcon } from "@quillmere/ui/controls/priority-icon.tsx";
import { StatusIcon } from "@quillmere/ui/controls/status-icon.tsx";
import { AgentAvatar, AgentBadge, AgentGlyph } from "@quillmere/ui/marks/agent.tsx";
import { NobodyCircle, PersonCircle } from "@quillmere/ui/marks/person-circle.tsx";
import { PLACE_ICONS, PlaceIcon, type PlaceKind } from "@quillmere/ui/marks/place-icon.tsx";
import { PrincipalAvatar } from "@quillmere/ui/marks/principal-avatar.tsx";
import { PrincipalStack } from "@quillmere/ui/marks/principal-stack.tsx";
import { NoProjectSquare, ProjectSquare, TeamMark } from "@quillmere/ui/marks/project-square.tsx";
import { QuillmereMark } from "@quillmere/ui/marks/quillmere-mark.tsx";
import { RunDot } from "@quillmere/ui/marks/run-dot.tsx";
import { StepMark, WorkMark } from "@quillmere/ui/marks/step-mark.tsx";
import { Group, Row } from "./group.tsx";

const AGENTS = [
  "claude-agent-sdk",
  "wendrel",
  "claude-code@quillmere",
  "codex",
  "cursor",
  "gemini",
  "copilot",
  "opencode",
  "my-bot",
];

const PEOPLE = [
  { id: "1", kind: "human", displayName: "Priya Nair", title: "Priya Nair, line 9" },
  { id: "2", kind: "human", displayName: "Tomas Lind" },
  { id: "3", kind: "human", displayName: "Ada Moreno" },
] as const;

const PLACES = Object.keys(PLACE_ICONS).filter((key): key is PlaceKind => key in PLACE_ICONS);

export function Marks() {
  return (
    <Group title="People, agents, glyphs">
      <Row>
        <PrincipalAvatar kind="human" name="Ada Moreno" principalId="ada" />
        <PrincipalAvatar kind="human" name="Priya Nair" size="default" principalId="p" standalone />
        <PrincipalAvatar kind="human" name="Tomas Lind" size="lg" />
        <PrincipalAvatar kind="human" name="" />
        <AgentAvatar agent="claude" />
        <AgentAvatar agent="codex" size="default" />
        <AgentAvatar agent="gemini" size="lg" />
        <QuillmereMark size={20} palette="light" />
        <QuillmereMark size={36} palette="light" />
        <QuillmereMark size={20} palette="dark" />
        <QuillmereMark size={36} palette="dark" />
      </Row>
      <Row>
        {STATUS_CATEGORY_ORDER.map((category) => (
          <StatusIcon key={category} category={category} />
        ))}
        {PRIORITY_ORDER.map((priority) => (
          <PriorityIcon key={priority} priority={priority} />
        ))}
      </Row>
      <Row>
        {AGENTS.map((agent) => (
          <AgentGlyph key={agent} agent={agent} />
        ))}
        <RunDot tone="run" live label="Running" />
        <RunDot tone="wait" />
        <RunDot tone="done" />
        <RunDot tone="fail" />
        <RunDot tone="open" />
      </Row>
      <Row>
        <PersonCircle name="Ada Moreno" size="xs" />
        <PersonCircle name="Ada Moreno" size="md" />
        <NobodyCircle />
        <PrincipalStack label="Who has this doc open" principals={PEOPLE} size="md" />
        <PrincipalStack label="Leads" principals={PEOPLE} />
        <ProjectSquare hue={155} />
        <ProjectSquare hue={null} />
        <NoProjectSquare />
        <TeamMark name="Payments" />
        <TeamMark />
        <StepMark state="done" />
        <StepMark state="open" />
        <StepMark state="unavailable" />
        <WorkMark state="done" />
        <WorkMark state="busy" />
        <WorkMark state="failed" />
      </Row>
      <Row>
        <AgentBadge agent="claude-code" />
        <AgentBadge agent="claude-code" strong />
      </Row>
      <Row>
        {PLACES.map((kind) => (
          <PlaceIcon key={kind} kind={kind} />
        ))}
      </Row>
    </Group>
  );
}

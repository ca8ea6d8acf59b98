import {
  DangerButton,
  PrimaryButton,
  QuietButton,
  SecondaryButton,
} from "@quillmere/ui/controls/button.tsx";
import {
  PrimaryLink,
  QuietLink,
  SecondaryLink,
  TextButton,
} from "@quillmere/ui/controls/button-link.tsx";
import { Chip } from "@quillmere/ui/controls/chip.tsx";
import { CopyButton } from "@quillmere/ui/controls/copy-button.tsx";
import { TextArea, TextField } from "@quillmere/ui/controls/field.tsx";
import { IconButton } from "@quillmere/ui/controls/icon-button.tsx";
import { KeyCap } from "@quillmere/ui/controls/key-cap.tsx";
import { Badge, LabelPill, Pill, Tag } from "@quillmere/ui/controls/pill.tsx";
import { Segmented } from "@quillmere/ui/controls/segmented.tsx";
import { Select } from "@quillmere/ui/controls/select.tsx";
import { CheckBox, RadioButton } from "@quillmere/ui/controls/tick.tsx";
import { ChipMenu } from "@quillmere/ui/dispatch/chip-menu.tsx";
import { AgentGlyph } from "@quillmere/ui/marks/agent.tsx";
import { ChevronRight, History, PanelRight, RotateCw, Search } from "lucide-react";
import { useState } from "react";
import { Framed, Group, Row } from "./group.tsx";

export function Buttons() {
  return (
    <Group title="Buttons">
      {[PrimaryButton, SecondaryButton, QuietButton].map((Button, index) => (
        <Row key={index}>
          <Button>Start</Button>
          <Button disabled title="Nothing to start yet">
            Start
          </Button>
          <Button size="small">Small</Button>
          <Button size="setup">Setup</Button>
          <Button keys="d">Start a session</Button>
        </Row>
      ))}
      <Row>
        <DangerButton>Delete issue</DangerButton>
        <SecondaryButton size="small">
          <RotateCw size={13} />
          Retry
        </SecondaryButton>
        <IconButton label="Search" shortcut="⌘F">
          <Search />
        </IconButton>
        <IconButton label="Details" pressed>
          <PanelRight />
        </IconButton>
        <IconButton label="Forward" disabled>
          <ChevronRight />
        </IconButton>
        <QuietButton pressed>
          <History size={14} />
          Versions
        </QuietButton>
      </Row>
      <Row>
        <PrimaryLink href="#">Open issue</PrimaryLink>
        <SecondaryLink href="#">Open in Sessions</SecondaryLink>
        <QuietLink href="#" size="small">
          Profile
        </QuietLink>
        <span>
          Install <TextButton>Codex</TextButton> first.
        </span>
      </Row>
    </Group>
  );
}

export function Fields() {
  const [query, setQuery] = useState("");
  const [word, setWord] = useState("webhook");
  const [key, setKey] = useState("sk-...");
  const [text, setText] = useState("It grows\nwith its lines.");
  const [prompt, setPrompt] = useState("Read all projects in one query.\nRun the tests.");
  return (
    <Group title="Fields, boxes, keys">
      <Row>
        <TextField
          label="Search sessions"
          placeholder="Search sessions"
          icon={<Search />}
          value={query}
          onValueChange={setQuery}
        />
        <TextField label="Word" value={word} onValueChange={setWord} />
      </Row>
      <TextField
        label="Key"
        value={key}
        onValueChange={setKey}
        error="This key was refused. Check that it is complete."
      />
      <TextArea label="Text" value={text} onValueChange={setText} />
      <TextArea label="Prompt" mono rows={3} value={prompt} onValueChange={setPrompt} />
      <Row>
        <CheckBox label="Off" />
        <CheckBox label="On" defaultChecked />
        <CheckBox label="Cannot change" checked={false} disabled />
        <RadioButton label="Off" name="kit" />
        <RadioButton label="On" name="kit" defaultChecked />
        <KeyCap combo="mod+k" />
        <KeyCap combo="j" />
      </Row>
    </Group>
  );
}

const MODELS = ["Small", "Medium", "Large"].map((label) => ({ key: label.toLowerCase(), label }));

const AGENTS = [
  {
    key: "claude",
    label: "Claude Code",
    detail: "Ready",
    icon: <AgentGlyph agent="claude-code" />,
  },
  { key: "codex", label: "Codex", detail: "Signed out", icon: <AgentGlyph agent="codex" /> },
  {
    key: "cursor",
    label: "Cursor",
    detail: "Not installed on this machine",
    icon: <AgentGlyph agent="cursor" muted />,
    disabled: true,
  },
];

const WORKSPACES = [
  { value: "fernhill", label: "Fernhill" },
  { value: "local", label: "Only on this machine" },
];

export function ModelChip() {
  const [key, setKey] = useState<string>();
  const model = MODELS.find((one) => one.key === key);
  return (
    <ChipMenu
      label="Model"
      tone="quiet"
      value={model?.label ?? "Default model"}
      items={MODELS}
      selected={key}
      onSelect={setKey}
      footer="A model costs what its maker asks."
    />
  );
}

export function Choices() {
  const [scope, setScope] = useState("active");
  const [pressed, setPressed] = useState(true);
  const [workspace, setWorkspace] = useState("fernhill");
  return (
    <Group title="Segmented control, chips, choosers">
      <Row>
        <Segmented
          label="Scope"
          value={scope}
          onChange={setScope}
          options={[
            { value: "active", label: "Active", count: 14 },
            { value: "backlog", label: "Backlog", count: 0 },
            { value: "all", label: "All", count: 64 },
            { value: "none", label: "Off", disabled: true, title: "Nothing to show" },
          ]}
        />
      </Row>
      <Row>
        <Chip pressed={false}>Running</Chip>
        <Chip pressed={pressed} onClick={() => setPressed(!pressed)}>
          Failed
        </Chip>
        <ModelChip />
        <ChipMenu
          label="Agent"
          tone="fail"
          value="Codex"
          icon={<AgentGlyph agent="codex" />}
          items={AGENTS}
          selected="codex"
          onSelect={() => undefined}
        />
        <ChipMenu
          label="Repository"
          value="ledger"
          items={[]}
          onSelect={() => undefined}
          loading="Reading the repositories"
        />
      </Row>
      <Row>
        <Select
          label="Workspace"
          value={workspace}
          options={WORKSPACES}
          onValueChange={setWorkspace}
        />
        <Select
          label="Cannot change"
          value="local"
          options={WORKSPACES}
          onValueChange={setWorkspace}
          disabled
        />
      </Row>
    </Group>
  );
}

export function Pills() {
  return (
    <Group title="Pills and labels">
      <Row>
        <Pill tone="run">Running</Pill>
        <Pill tone="done">Done</Pill>
        <Pill tone="fail">Failed</Pill>
        <Pill tone="open">Left open</Pill>
        <LabelPill label="export" />
      </Row>
      <Row>
        <Pill tone="run" outlined facts={<AgentGlyph agent="claude-code" size={13} muted />}>
          Running
        </Pill>
        <Pill tone="done" outlined facts="· 3">
          Done
        </Pill>
        <Pill tone="fail" outlined>
          Failed
        </Pill>
      </Row>
      <Row>
        <Pill tone="wait" large>
          1 needs your answer
        </Pill>
        <Badge>So far, live</Badge>
        <Tag>Archived</Tag>
      </Row>
    </Group>
  );
}

export function Copying() {
  return (
    <Group title="Copying a block">
      <Framed>
        <pre style={{ margin: 0, padding: 14 }}>npm test</pre>
        <CopyButton text="npm test" />
      </Framed>
    </Group>
  );
}

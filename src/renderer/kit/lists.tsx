import { SecondaryButton } from "@quillmere/ui/controls/button.tsx";
import { Card } from "@quillmere/ui/controls/card.tsx";
import { PriorityIcon } from "@quillmere/ui/controls/priority-icon.tsx";
import { StatusIcon } from "@quillmere/ui/controls/status-icon.tsx";
import { CornerCard } from "@quillmere/ui/dialogs/corner-card.tsx";
import { GroupHeader, ListRow } from "@quillmere/ui/screen/list.tsx";
import { useListKeys, useScrollFocused } from "@quillmere/ui/screen/list-keys.ts";
import { SquareTerminal } from "lucide-react";
import { useState } from "react";
import { Framed, Group, Row } from "./group.tsx";

const ISSUES = [
  { id: "FER-127", title: "Show which endpoint a delivery went to" },
  { id: "FER-130", title: "Let an admin resend an invoice" },
  { id: "FER-134", title: "Reports time out for large workspaces" },
];
const IDS = ISSUES.map(({ id }) => id);

/** J, K and Return walk through the rows. */
export function Lists() {
  const [selected, setSelected] = useState("FER-134");
  const { focusedId } = useListKeys(IDS, setSelected);
  useScrollFocused(focusedId);
  return (
    <Group title="Rows: J and K move, Return selects">
      <Framed>
        <GroupHeader title="Todo" count={ISSUES.length} />
        {ISSUES.map(({ id, title }) => (
          <ListRow key={id} href="#" focused={id === focusedId} selected={id === selected}>
            <PriorityIcon priority="high" />
            <StatusIcon category="todo" />
            {title}
          </ListRow>
        ))}
      </Framed>
    </Group>
  );
}

export function Cards() {
  const [isTold, setTold] = useState(false);
  return (
    <Group title="Cards">
      <Card>A plain card</Card>
      <Card waits>It waits for the person</Card>
      <Row>
        <SecondaryButton onClick={() => setTold(true)}>Show the corner card</SecondaryButton>
      </Row>
      {isTold && (
        <CornerCard
          label="Command-line tool"
          icon={<SquareTerminal />}
          onClose={() => setTold(false)}
        >
          The quillmere command is installed. Open a new terminal to use it.
        </CornerCard>
      )}
    </Group>
  );
}

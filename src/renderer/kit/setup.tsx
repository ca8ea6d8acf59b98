/*
 * Draws one step of the first run with sample content, and a log of lines beneath it. Two
 * independent pieces of local state make the choices respond: a tick that can be turned on and
 * off, and a pick of one out of two. The buttons are given no handlers, so the step does not move
 * on.
 */
import { PrimaryButton, QuietButton } from "@quillmere/ui/controls/button.tsx";
import { WorkMark } from "@quillmere/ui/marks/step-mark.tsx";
import { LineLog } from "@quillmere/ui/screen/line-log.tsx";
import {
  SetupButtons,
  SetupChoiceRow,
  SetupFrame,
  SetupNote,
  SetupPart,
  SetupRow,
  SetupRows,
} from "@quillmere/ui/setup/setup-frame.tsx";
import { useState } from "react";
import { Framed, Group } from "./group.tsx";

/**
 * The title of a choice is also its React key and the value kept in `picked`, so the two titles
 * must differ.
 */
const NOW = { title: "Now", line: "Everything from the last 30 days." };
const LATER = { title: "Not now", line: "Only what happens from here on." };

export function Setup() {
  // Holds the title of the chosen row. It starts as "Now"; choosing the second row stores "Not
  // now", which makes `picked === choice.title` false for the first and true for the second. That
  // keeps exactly one of them checked.
  const [picked, setPicked] = useState(NOW.title);
  // Stands alone, outside the `kit-earlier` group: each change flips it, from true to false and
  // back.
  const [isTicked, setTicked] = useState(true);
  return (
    <Group title="First run" wide>
      <Framed>
        <div style={{ display: "grid", gridTemplateRows: "620px" }}>
          <SetupFrame
            step="repositories"
            title="What a step asks"
            lead="One sentence on what it is for."
            footer={<PrimaryButton size="setup">Continue</PrimaryButton>}
          >
            <SetupRows>
              <SetupRow
                mark={<WorkMark state="done" />}
                title="harbor-log"
                line="Saved from now on."
              />
              <SetupRow mark={<WorkMark state="busy" />} title="tides">
                3 sessions
              </SetupRow>
              <SetupChoiceRow
                title="notes"
                line="~/code/notes"
                checked={isTicked}
                onChange={() => setTicked(!isTicked)}
              />
            </SetupRows>
            <SetupPart title="Earlier sessions" detail="They stay on this computer.">
              <SetupRows>
                {[NOW, LATER].map((choice) => (
                  <SetupChoiceRow
                    key={choice.title}
                    {...choice}
                    group="kit-earlier"
                    checked={picked === choice.title}
                    onChange={() => setPicked(choice.title)}
                  />
                ))}
              </SetupRows>
            </SetupPart>
            <SetupNote>Everything here can be changed later.</SetupNote>
            <SetupButtons>
              <QuietButton size="setup">Skip for now</QuietButton>
            </SetupButtons>
          </SetupFrame>
        </div>
      </Framed>
      <LineLog lines={["Reading harbor-log", "12 sessions found"]} working="Bringing them in" />
    </Group>
  );
}

import { SecondaryButton } from "@quillmere/ui/controls/button.tsx";
import { TextField } from "@quillmere/ui/controls/field.tsx";
import {
  ThreadList,
  type ThreadListHandle,
} from "@quillmere/ui/conversation/thread/thread-list.tsx";
import { useFollow } from "@quillmere/ui/conversation/thread/use-follow.ts";
import { memo, useEffect, useRef, useState } from "react";
import { Framed, Group, Row } from "./group.tsx";

/** A made-up thread: what a row says follows from its number. Older rows have smaller ones. */
interface Line {
  id: string;
  number: number;
}

const OLDER_ROWS = 200;

const WORDS = "Amounts are whole cents from the first line to the printed total. ";

const lines = (from: number, to: number): Line[] =>
  Array.from({ length: to - from }, (_, place) => ({
    id: `row-${from + place}`,
    number: from + place,
  }));

/** 100,000 rows that follow their end, with more in front of them. */
export function Thread() {
  const [range, setRange] = useState({ from: 0, to: 100_000 });
  const [rows, setRows] = useState(() => lines(range.from, range.to));
  const [isLive, setLive] = useState(false);
  const list = useRef<ThreadListHandle>(null);
  const { scrollRef, following, follow, reveal } = useFollow({ contentVersion: range.to, list });

  const grow = (older: number, newer: number) => {
    const { from, to } = range;
    setRange({ from: from - older, to: to + newer });
    setRows([...lines(from - older, from), ...rows, ...lines(to, to + newer)]);
  };
  const [isReading, setReading] = useState(false);
  useEffect(() => {
    if (!isReading) return;
    const timer = setTimeout(() => {
      grow(OLDER_ROWS, 0);
      setReading(false);
    }, 200);
    return () => clearTimeout(timer);
  });
  useEffect(() => {
    if (!isLive) return;
    const timer = setTimeout(() => grow(0, 1), 100);
    return () => clearTimeout(timer);
  });
  return (
    <Group title="A long thread" wide>
      <Row>
        <SecondaryButton onClick={() => grow(0, 1)}>New row</SecondaryButton>
        <SecondaryButton onClick={() => grow(OLDER_ROWS, 1)}>
          Older rows and a new one
        </SecondaryButton>
        <SecondaryButton aria-pressed={isLive} onClick={() => setLive(!isLive)}>
          Live
        </SecondaryButton>
        <SecondaryButton onClick={() => reveal("row-50000")}>Row 50000</SecondaryButton>
        <SecondaryButton onClick={() => reveal("row-0")}>Row 0</SecondaryButton>
        <SecondaryButton disabled={following} onClick={follow}>
          Follow
        </SecondaryButton>
      </Row>
      <Framed>
        <div style={{ display: "flex", height: 420 }}>
          <ThreadList
            ref={list}
            label="A long thread"
            rows={rows}
            scroller={scrollRef}
            onNearStart={() => setReading(true)}
          >
            {(line) => <LineRow line={line} />}
          </ThreadList>
        </div>
      </Framed>
    </Group>
  );
}

const LineRow = memo(function LineRow({ line: { number } }: { line: Line }) {
  const [answer, setAnswer] = useState("");
  return (
    <>
      <p>
        {number}. {WORDS.repeat(1 + ((Math.abs(number) * 7) % 11))}
      </p>
      {number % 10 === 0 && (
        <TextField label={`Answer to ${number}`} value={answer} onValueChange={setAnswer} />
      )}
    </>
  );
});

import { Edits, Panel } from "./changes.tsx";
import { Connections } from "./connections.tsx";
import { Buttons, Choices, Copying, Fields, Pills } from "./controls.tsx";
import { Conversations } from "./conversation.tsx";
import { DocPage } from "./doc-page.tsx";
import { Docs } from "./docs.tsx";
import { GroupedSessions } from "./grouped-sessions.tsx";
import { Issues } from "./issues.tsx";
import styles from "./kit.module.css";
import { Layers } from "./layers.tsx";
import { Cards, Lists } from "./lists.tsx";
import { MarkdownDoc } from "./markdown-doc.tsx";
import { Marks } from "./marks.tsx";
import { Objects } from "./objects.tsx";
import { OwnScreens } from "./own-screens.tsx";
import { PlainSession, SessionRows } from "./plain-session.tsx";
import { Frames, Headers, States } from "./screens.tsx";
import { Settings } from "./settings.tsx";
import { Setup } from "./setup.tsx";
import { Bubbles, Chips, Texts } from "./texts.tsx";
import { Thread } from "./thread.tsx";
import { Wendrel } from "./wendrel.tsx";
import { WindowParts } from "./window.tsx";

const PARTS = {
  Buttons,
  Choices,
  Layers,
  Fields,
  Pills,
  Marks,
  Lists,
  Issues,
  GroupedSessions,
  Headers,
  Frames,
  Texts,
  Chips,
  Bubbles,
  States,
  Cards,
  Settings,
  Connections,
  Objects,
  Setup,
  Edits,
  Copying,
  Thread,
  Conversations,
  SessionRows,
  PlainSession,
  Docs,
  MarkdownDoc,
  DocPage,
  Wendrel,
  WindowParts,
  OwnScreens,
  Panel,
};

/** Every shared component in every state, or only the part that is named, to look at while working on one. */
export function Kit({ only }: { only: string | null }) {
  const parts = Object.entries(PARTS).filter(([name]) => only === null || name === only);
  return (
    <main className={styles.page}>
      {parts.map(([name, Part]) => (
        <Part key={name} />
      ))}
    </main>
  );
}

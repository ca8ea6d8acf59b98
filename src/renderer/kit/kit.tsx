import { Edits, Panel } from "./changes.tsx";
import { Buttons, Choices, Copying, Fields, Pills } from "./controls.tsx";
import { Conversations } from "./conversation.tsx";
import { Docs } from "./docs.tsx";
import styles from "./kit.module.css";
import { Layers } from "./layers.tsx";
import { Cards, Lists } from "./lists.tsx";
import { Marks } from "./marks.tsx";
import { Frames, Headers, States } from "./screens.tsx";
import { Settings } from "./settings.tsx";
import { Setup } from "./setup.tsx";
import { Bubbles, Chips, Texts } from "./texts.tsx";
import { Thread } from "./thread.tsx";
import { WindowParts } from "./window.tsx";

/** Every shared component in every state, to look at while working on one. */
export function Kit() {
  return (
    <main className={styles.page}>
      <Buttons />
      <Choices />
      <Layers />
      <Fields />
      <Pills />
      <Marks />
      <Lists />
      <Headers />
      <Frames />
      <Texts />
      <Chips />
      <Bubbles />
      <States />
      <Cards />
      <Settings />
      <Setup />
      <Edits />
      <Copying />
      <Thread />
      <Conversations />
      <Docs />
      <WindowParts />
      <Panel />
    </main>
  );
}

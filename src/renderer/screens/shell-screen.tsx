/*
 * Chooses what the window shows for a route that no feature has claimed. Settings has a real
 * screen here, a session, a new session and the other destinations get a placeholder, and whatever
 * is left falls back to home. The choice rests on the route alone; the home screen also reads the
 * backend, for its wording.
 */
import { PLACES, type Route } from "@quillmere/schema/places.ts";
import { PrimaryButton } from "@quillmere/ui/controls/button.tsx";
import { PlaceIcon, type PlaceKind } from "@quillmere/ui/marks/place-icon.tsx";
import { Centered, PageHeader } from "@quillmere/ui/screen/page-header.tsx";
import { isDestination } from "../../shared/destinations.ts";
import { useNavigate, useShell, useTabTitle } from "../shell/shell-context.ts";
import { PlainSettings } from "./plain-settings.tsx";
import styles from "./screens.module.css";

/** The window's own screen for a place that no feature claims. */
export function ShellScreen({ route }: { route: Route }) {
  // The hook stands before the switch so that it runs for each kind of route. Only "new" gives a
  // title here; the others pass undefined.
  useTabTitle({ title: route.kind === "new" ? "New session" : undefined });
  switch (route.kind) {
    case "home":
      return <HomeScreen />;
    case "session":
      return <PlaceholderScreen kind="session" title="Session" detail={route.id} />;
    case "new":
      return <PlaceholderScreen kind="new" title="New session" />;
    case "settings":
      return <PlainSettings />;
    default:
      // The check also narrows the type, which is what allows the lookup in PLACES. "inbox" finds
      // its title there, while "doc" is no destination and shows home.
      return isDestination(route.kind) ? (
        <PlaceholderScreen kind={route.kind} title={PLACES[route.kind].title} />
      ) : (
        <HomeScreen />
      );
  }
}

function HomeScreen() {
  const navigate = useNavigate();
  const { backend } = useShell();
  // Goes into the middle of a sentence, after "Every session in", so it has to read on from there.
  const where = backend === "local" ? "this device's workspace" : "your workspace";
  return (
    <Centered testId="screen-home">
      <h1 className={styles.title}>Pick a session, or start one</h1>
      <p className={styles.line}>
        Every session in {where} is in the sidebar, whichever harness runs it. Open one to watch it
        work and steer it.
      </p>
      <div className={styles.buttons}>
        <PrimaryButton onClick={() => navigate({ kind: "new" })}>New session</PrimaryButton>
      </div>
    </Centered>
  );
}

/**
 * The kind picks the icon and ends the test id, as in "screen-placeholder-session". The title is
 * used twice, as the header and as the subject of "is coming to the app", so it must work as the
 * start of a sentence. The detail appears only in the header.
 */
interface PlaceholderScreenProps {
  kind: PlaceKind;
  title: string;
  detail?: string;
}

/** It never sends the person to the web app. */
function PlaceholderScreen({ kind, title, detail }: PlaceholderScreenProps) {
  return (
    <div className={styles.screen} data-testid={`screen-placeholder-${kind}`}>
      <PageHeader title={title} detail={detail} />
      <div className={styles.body}>
        <Centered>
          <PlaceIcon kind={kind} className={styles.icon} />
          <h2 className={styles.title}>{title} is coming to the app</h2>
          <p className={styles.line}>
            This screen is being built for the desktop. It opens here when it is ready.
          </p>
        </Centered>
      </div>
    </div>
  );
}

import { SecondaryButton } from "../controls/button.tsx";
import { Segmented } from "../controls/segmented.tsx";
import { ScreenHeader } from "../screen/screen-header.tsx";
import { HomeLists, type HomeListsProps } from "./home-lists.tsx";
import type { Scope } from "./home-model.ts";
import styles from "./home-screen.module.css";

export interface HomeScreenProps extends HomeListsProps {
  onScopeChange: (scope: Scope) => void;
  /** Why nothing at all is there, and what the button says. */
  outage?: { message: string; action: string };
}

const SCOPES = [
  { value: "mine", label: "Mine" },
  { value: "team", label: "Team" },
] as const;

const OUT_OF_REACH = {
  message: "Home could not be read. Check your connection.",
  action: "Try again",
};

/** What needs the reader, what their agents do, what is done, and their issues. */
export function HomeScreen(props: HomeScreenProps) {
  const { sections, needsYou, issues, scope, onScopeChange } = props;
  const { outage = OUT_OF_REACH, onRetry } = props;
  const failed = sections.needsYou === "error" && sections.issues === "error";
  return (
    <div className={styles.screen}>
      <ScreenHeader title="Home">
        <Segmented label="Whose sessions" value={scope} options={SCOPES} onChange={onScopeChange} />
      </ScreenHeader>
      {failed && needsYou.length === 0 && issues.length === 0 ? (
        <div className={styles.outage}>
          <p role="alert">{outage.message}</p>
          <SecondaryButton onClick={onRetry}>{outage.action}</SecondaryButton>
        </div>
      ) : (
        <HomeLists {...props} />
      )}
    </div>
  );
}

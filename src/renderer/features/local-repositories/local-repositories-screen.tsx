import { ScreenHeader } from "@quillmere/ui/screen/screen-header.tsx";
import { SettingsColumn } from "@quillmere/ui/settings/settings-frame.tsx";
import { LocalChecklist } from "@quillmere/ui/teams/local-checklist.tsx";
import { useLocalSettings } from "../../lib/local-settings.ts";
import { useLocalChecklist } from "../../lib/use-local-checklist.ts";
import { useRoute, useShell, useTabTitle } from "../../shell/shell-context.ts";
import styles from "./local-repositories-screen.module.css";
import { workspaceIntro } from "./workspace-intro.ts";

const TITLE = "Repositories on this Mac";

/** Gives each repository of this computer its Local workspaces. */
export default function LocalRepositoriesScreen() {
  const route = useRoute();
  const checklist = useLocalChecklist();
  const focus = route.kind === "local-repositories" ? route.workspace : undefined;
  const intro = workspaceIntro(useShell(), focus);
  const addRepository = useLocalSettings();
  useTabTitle({ title: TITLE });
  return (
    <div className={styles.screen}>
      <ScreenHeader place="machine" title={TITLE} />
      <SettingsColumn>
        <div className={styles.words}>
          {intro && <p>{intro}</p>}
          <p>
            Each repository saves to the workspaces ticked for it: <b>Personal</b>, just you, and
            any of your Local teams. A team sees its own copy of each session; the copy in{" "}
            <b>Personal</b> is never shared.
          </p>
        </div>
        <LocalChecklist {...checklist} focus={focus} onAddRepository={addRepository} />
      </SettingsColumn>
    </div>
  );
}

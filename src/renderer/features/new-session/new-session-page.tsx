import { ScreenHeader } from "@quillmere/ui/screen/screen-header.tsx";
import { useNavigate, useRoute, useShell, useTabTitle } from "../../shell/shell-context.ts";
import styles from "./new-session-page.module.css";
import { NewSessionPanel, whereRunsGo } from "./new-session-panel.tsx";

export default function NewSessionPage() {
  const { backend } = useShell();
  const route = useRoute();
  const navigate = useNavigate();
  useTabTitle({ title: "New session" });
  return (
    <div className={styles.page}>
      <ScreenHeader place="new" title="New session" detail={whereRunsGo(backend)} />
      <div className={styles.scroller}>
        <NewSessionPanel
          key={JSON.stringify(route)}
          request={route.kind === "new" ? route : undefined}
          onStarted={(id) => navigate({ kind: "session", id })}
        />
      </div>
    </div>
  );
}

import { QuietButton } from "@quillmere/ui/controls/button.tsx";
import { PlainButton } from "@quillmere/ui/controls/plain-button.tsx";
import { ArrowDownToLine, Settings } from "lucide-react";
import { personOf } from "../lib/account.ts";
import { quietly } from "../lib/quietly.ts";
import { useBridge, useNavigate, useRoute, useShell } from "../shell/shell-context.ts";
import { badgeInitials } from "./badge-initials.ts";
import { DocsNavRow } from "./docs-nav-row.tsx";
import styles from "./sidebar-footer.module.css";
import { useUpdateStatus } from "./update-status.ts";

/** The docs, an update that waits, and who this window says you are. */
export function SidebarFooter() {
  const { updates } = useBridge();
  const navigate = useNavigate();
  const isSettings = useRoute().kind === "settings";
  const person = personOf(useShell());
  return (
    <footer className={styles.footer}>
      <DocsNavRow />
      {useUpdateStatus()?.status === "ready" && (
        <PlainButton
          className={styles.row}
          testId="restart-to-update"
          onClick={() => quietly(updates.install())}
        >
          <ArrowDownToLine size={14} className={styles.ready} />
          Restart to update
        </PlainButton>
      )}
      <div className={styles.identity}>
        <span className={styles.badge} aria-hidden>
          {badgeInitials(person)}
        </span>
        <span className={styles.name} data-testid="account-name" title={person}>
          {person}
        </span>
        <QuietButton
          size="small"
          className={styles.settings}
          aria-current={isSettings ? "page" : undefined}
          onClick={() => navigate({ kind: "settings" })}
        >
          <Settings size={14} />
          Settings
        </QuietButton>
      </div>
    </footer>
  );
}

import type { InstallNotice } from "@quillmere/schema/bridge/cli-install.ts";
import { useCopied } from "@quillmere/ui/controls/copy-button.tsx";
import { IconButton } from "@quillmere/ui/controls/icon-button.tsx";
import { CornerCard } from "@quillmere/ui/dialogs/corner-card.tsx";
import { Check, Copy, SquareTerminal } from "lucide-react";
import { useEffect, useState } from "react";
import type { Bridge } from "../../shared/bridge.ts";
import styles from "./cli-notice-card.module.css";

/**
 * Says once, at the first launch, what became of installing the command. It stands beside everything
 * that starts over with another workspace, since the notice is handed out only once.
 */
export function CliNoticeCard({ cli }: Pick<Bridge, "cli">) {
  const [notice, setNotice] = useState<InstallNotice | null>(null);
  useEffect(() => {
    cli.takeNotice().then(
      (answer) => answer && setNotice(answer),
      () => {},
    );
  }, [cli]);
  return notice && <CliNoticeView notice={notice} onClose={() => setNotice(null)} />;
}

interface CliNoticeViewProps {
  notice: InstallNotice;
  onClose: () => void;
}

function CliNoticeView({ notice: { tone, text, steps = [] }, onClose }: CliNoticeViewProps) {
  return (
    <CornerCard
      role="status"
      label="The quillmere command"
      data-tone={tone}
      icon={<SquareTerminal className={styles.glyph} data-tone={tone} />}
      testId="cli-notice"
      onClose={onClose}
    >
      <p data-testid="cli-notice-text">{text}</p>
      {steps.length > 0 && (
        <ol className={styles.steps} data-testid="cli-notice-steps">
          {steps.map(({ label, command }) => (
            <li key={`${label} ${command}`}>
              {label && <p className={styles.label}>{label}</p>}
              {command && <CommandLine command={command} />}
            </li>
          ))}
        </ol>
      )}
    </CornerCard>
  );
}

function CommandLine({ command }: { command: string }) {
  const { isCopied, copy } = useCopied(1_500);
  const Icon = isCopied ? Check : Copy;
  return (
    <div className={styles.command}>
      <code>{command}</code>
      <IconButton
        size="small"
        label={`Copy ${command}`}
        title="Copy"
        data-copied={isCopied || undefined}
        onClick={() => copy(command)}
      >
        <Icon />
      </IconButton>
    </div>
  );
}

import type { CliInstallState } from "@quillmere/schema/bridge/cli-install.ts";
import { PrimaryButton, SecondaryButton } from "@quillmere/ui/controls/button.tsx";
import { outcomeOf } from "@quillmere/ui/errors/outcome.ts";
import { useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import { Note } from "@quillmere/ui/settings/note.tsx";
import { SettingsRow } from "@quillmere/ui/settings/settings-rows.tsx";
import { useState } from "react";
import { useBridge } from "../../shell/shell-context.ts";

/** The `quillmere` command. Nothing is said of it where the app cannot install it. */
export function CommandLineRow() {
  const { cli } = useBridge();
  const read = useScreenData(() => cli.status(), "command-line");
  const [installed, setInstalled] = useState<CliInstallState>();
  const [isBusy, setBusy] = useState(false);
  const [note, setNote] = useState<{ tone: "done" | "fail"; words: string }>();
  const view = installed ?? read.data;
  if (!view || view.state === "unavailable") return null;
  const install = async () => {
    setBusy(true);
    setNote(undefined);
    const result = await outcomeOf(() => cli.install(), "The command was not installed.");
    setBusy(false);
    if (!result.ok) return setNote({ tone: "fail", words: result.message });
    if (result.view.state !== "unavailable") setInstalled(result.view);
    const words = result.lines.join(" ");
    setNote(words === "" ? undefined : { tone: "done", words });
  };
  const Button = view.state === "missing" ? PrimaryButton : SecondaryButton;
  const label = installLabel(view);
  return (
    <SettingsRow
      title="Command line tool"
      detail={
        <>
          {commandLineDetail(view)}
          {note && <Note tone={note.tone}>{note.words}</Note>}
        </>
      }
    >
      {label && (
        <Button disabled={isBusy} onClick={() => void install()}>
          {isBusy ? "Installing" : label}
        </Button>
      )}
    </SettingsRow>
  );
}

type KnownState = Exclude<CliInstallState, { state: "unavailable" }>;

function installLabel(view: KnownState): string | undefined {
  if (view.state === "missing") return "Install";
  return view.ours && view.newerInApp ? "Update" : undefined;
}

function commandLineDetail(view: KnownState): string {
  if (view.state === "missing") {
    return "Not installed. Coding agents in a terminal use the quillmere command to save their sessions.";
  }
  const { path, ours, version, newerInApp, bundledVersion } = view;
  if (!ours) return `${path} is your own copy, so the app leaves it as it is.`;
  const found = version
    ? `quillmere ${version} at ${path}.`
    : `The quillmere command at ${path} does not say its version.`;
  return newerInApp ? `${found} This app has ${bundledVersion}.` : found;
}

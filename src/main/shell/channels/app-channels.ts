import { localAttachmentsDir } from "@quillmere/computer/files/attached-files.ts";
import { IPC } from "../../../shared/channels.ts";
import { readLocalImage, storeLocalAttachment } from "../attachments.ts";
import type { ShellIpcDeps } from "./shell-ipc-deps.ts";
import type { TrustedChannels } from "./trusted-channels.ts";

/** The app itself: its updates, its command-line tool, and what it asks the system for. */
export function wireAppChannels(channels: TrustedChannels, deps: ShellIpcDeps): void {
  const { cli, system, telemetry, updates } = deps;
  channels.answer(IPC.updatesGet, () => updates.get());
  channels.answer(IPC.updatesCheck, () => updates.check());
  channels.answer(IPC.updatesInstall, () => updates.install());

  channels.answer(IPC.cliStatus, () => cli.status());
  channels.answerAction(IPC.cliInstall, () => cli.install());
  channels.answer(IPC.cliTakeNotice, () => cli.takeNotice());

  channels.answer(IPC.openExternal, (url) => {
    if (typeof url !== "string" || !/^(?:https?|mailto):/i.test(url)) {
      throw new Error("Only web and mail links open outside the app.");
    }
    return system.openOutside(url);
  });
  channels.answer(IPC.startDictation, () => system.startDictation?.());
  channels.answer(IPC.appSetBadge, (count) => deps.setDockBadge(count));

  channels.answer(IPC.telemetryStatus, () => telemetry.status());
  channels.answer(IPC.telemetrySet, (on) => telemetry.setOn(on));

  const attachments = localAttachmentsDir(deps.env);
  channels.answer(IPC.attachmentStore, (file) => storeLocalAttachment(file, attachments));
  channels.answer(IPC.attachmentReadImage, (path) => readLocalImage(path, attachments));
}

import { DeleteIssuesDialog } from "./delete-issues-dialog.tsx";
import type { IssueWrites } from "./issue-writes.ts";
import type { IssuePlaces } from "./property-choices.tsx";
import { PropertyMenu } from "./property-menu.tsx";
import { ShortcutSheet } from "./shortcut-sheet.tsx";
import type { LookedAtIssues } from "./use-issues-list.ts";
import type { OpenParts } from "./use-open-parts.ts";

export interface IssueLayersProps {
  list: LookedAtIssues;
  parts: OpenParts;
  places: IssuePlaces;
  remove: IssueWrites["remove"];
}

/** The menu or dialog that lies over a list of issues. */
export function IssueLayers({ list, parts, places, remove }: IssueLayersProps) {
  const { layer, setLayer } = parts;
  const close = () => setLayer(undefined);
  switch (layer?.kind) {
    case "property":
      return (
        list.targets.length > 0 && (
          <PropertyMenu
            places={places}
            targets={list.targets}
            field={layer.field}
            at={layer.at}
            onApply={(choice) => void list.apply(layer.field, choice)}
            onClose={close}
          />
        )
      );
    case "delete":
      return (
        <DeleteIssuesDialog
          issues={layer.issues}
          remove={remove}
          onDeleted={list.dropDeleted}
          onClose={close}
        />
      );
    case "help":
      return <ShortcutSheet onClose={close} />;
    default:
      return null;
  }
}
